// "The web" of docs/functions.md
global type n_web from nonvisualobject
public:
   double price
end type

subroutine fetch (singlelineedit sle_prices)
   inet web
   n_answer answer
   answer = create n_answer
   getcontextservice("Internet", web)
   if web.geturl("https://example.org/prices.csv", answer) = 1 then sle_prices.text = answer.text
   web.posturl("http://stock.local/order", toutf8('{"item": "Drill"}'), "Content-Type: application/json", answer)
   web.geturl("https://ann:p%40ss@example.org/prices.csv", answer)       // the password p@ss
end subroutine

subroutine send (long number)
   string name = "order-" + string(number)         // its own files, since others may be sending theirs
   if wait_for("curl --fail --config key.txt --header 'Content-Type: application/json' --data-binary @" + name + ".json --output " + name + ".answer https://example.org/order") <> 0 then messagebox("Order", "It wasn't sent.")
end subroutine

subroutine read_json (n_answer answer)
   transaction json
   json = create transaction
   json.dbms = "sqlite"
   json.database = ":memory:"
   connect using json;
   select json_extract(:answer.text, '$.items[0].price') into :price using json;
end subroutine

subroutine read_xml (datastore prices, n_answer answer)
   prices.importstring(xmlfile, answer.text)         // a data store or a grid
   price = prices.getitemdecimal(1, "price")
end subroutine
