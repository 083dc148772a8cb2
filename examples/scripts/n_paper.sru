// The short scripts of docs/recipes/paper.md, printing.md and mail.md
global type n_paper from nonvisualobject
end type

subroutine mark (datastore invoice)
   invoice.modify('HEADER(LABEL(name=mark text=COPY x=60 y=0 width=60 height=20 font="Bold 36" ink=#c0c0c0))')
   invoice.print()
   invoice.modify("REMOVE(name=mark)")                 // for the next one
end subroutine

subroutine print_all (datastore invoice, long ids[])
   long job, i
   job = printopen("Invoices")                         // after printsetprinter("PDF"), one PDF for all
   for i = 1 to upperbound(ids)
      if invoice.retrieve(ids[i]) < 1 then exit        // otherwise the previous invoice would be printed again
      printravelin(job, invoice)                       // its page numbers begin with 1 each time
   end for
   commit;
   if i <= upperbound(ids) then
      printcancel(job)
      messagebox("Invoices", "None was printed, since there is none for order " + string(ids[i]) + ", or it can't be read.")
   elseif printclose(job) <> 1 then
      messagebox("Invoices", "They weren't printed.")
   end if
end subroutine

subroutine preview (datastore invoice, long number)
   inet web
   string file = f_data_folder() + "/invoice-" + string(number) + ".pdf"         // a folder of the user's own; others can look into /tmp
   getcontextservice("Internet", web)
   if invoice.saveas(file, pdffile, false) = 1 then
      if web.hyperlinktourl("file://" + file) <> 1 then messagebox("Invoice", "No program for PDF files was found.")
   end if
end subroutine

subroutine add_code (datastore invoice, long number)
   int file
   string name = "invoice-" + string(number)            // its own files, since others may be writing theirs
   file = fileopen(name + ".txt", streammode, write, lockwrite, replace)
   filewrite(file, "https://example.org/pay?invoice=" + string(number))
   fileclose(file)
   wait_for("qrencode -r " + name + ".txt -s 6 -o " + name + ".png")
   invoice.modify("code.file=" + name + ".png")
   invoice.saveas(name + ".pdf", pdffile, false)
end subroutine

subroutine print_texts (datastore items)
   long job
   printsetprinter("PDF")                                 // writes Invoice 1027.pdf; without this line it goes to the default printer
   job = printopen("Invoice 1027")
   printdefinefont(job, 1, "Serif", 250, 700, variable, roman, false, false)
   printsetfont(job, 1);  print(job, "Invoice")
   printsetfont(job, 0);  print(job, "Anvil", 5000);  print(job, "1,204.50")
   printravelin(job, items)                               // the rows of a data store or grid
   printclose(job)
end subroutine

subroutine print_copy (datastore invoice, long number)
   printsetprinter("Office")                              // without it: the default printer
   invoice.modify("ravelin.page.copies=1")
   invoice.modify("ravelin.page.landscape=yes")
   if invoice.print() <> 1 then messagebox("Invoice", invoice.describe("ravelin.error"))
   invoice.saveas("invoice-" + string(number) + ".pdf", pdffile, false)         // the same pages as a file
end subroutine

subroutine offer_printers (dropdownlistbox ddlb_printers)
   string names[]
   long i
   f_split(printgetprinters(), "~n", names)             // a recipe for texts
   for i = 1 to upperbound(names)
      ddlb_printers.additem(names[i])
   end for
   ddlb_printers.text = printgetprinter()
end subroutine

subroutine print_window ()
   long job
   job = printopen("Customer")
   w_customers.print(job, 0, 0)                         // a control does the same: gr_sales.print(job, 0, 0)
   printclose(job)
end subroutine

subroutine print_receipt ()
   long job
   printsetprinter("Till")
   job = printopen("Receipt")
   printsend(job, "Anvil          12.50~n" + char(27) + "d" + char(3))       // this one's codes for three empty lines
   printclose(job)
end subroutine

subroutine mail (datastore invoice)
   mailsession m
   mailmessage letter
   string file = "invoice-" + string(invoice.getitemnumber(1, "number")) + ".pdf"        // others may be sending theirs
   if invoice.saveas(file, pdffile, false) <> 1 then return          // the reason is in describe("ravelin.error")
   m = create mailsession
   if m.maillogon() <> mailreturnsuccess then return
   letter.subject = "Your invoice"
   letter.notetext = "Dear Bob, here is the invoice for May."
   letter.recipient[1].name = "bob@example.org"
   letter.attachmentfile[1].pathname = file
   if m.mailsend(letter) <> mailreturnsuccess then messagebox("Mail", "It wasn't sent.")
end subroutine

subroutine read_mail (mailsession m)
   mailmessage letter
   string name
   long i, j
   m.mailgetmessages(true)                             // only unread ones
   for i = 1 to upperbound(m.messageid)
      m.mailreadmessage(m.messageid[i], letter, mailentiremessage, true)          // true: it counts as read from now on
      messagebox(letter.recipient[1].address, letter.subject)                     // when reading, that is the sender
      for j = 1 to upperbound(letter.attachmentfile)
         name = m.messageid[i] + " " + letter.attachmentfile[j].filename           // there may be two of the same name
         if filemove(letter.attachmentfile[j].pathname, "/srv/in/" + name) <> 1 then messagebox(name, "It can't be stored.")
      end for
   end for
end subroutine

subroutine write_letters (richtextedit rte_letter, datastore ds_debtors)
   rte_letter.insertdocument("reminder.rtf", true)      // with fields «name» and «amount»
   rte_letter.datasource(ds_debtors)                    // they show the current row
   rte_letter.savedocument("reminders.pdf")             // one letter for each row
end subroutine

subroutine take_their_letter (datastore letters)
   letters.modify('ravelin.document.file="/srv/shop/letter.rtf"')          // after `dataobject`
end subroutine

subroutine archive ()
   olestorage file
   olestream note
   file = create olestorage
   note = create olestream
   if file.open("archive.ole") <> 0 then return
   file.memberdelete("note")                            // otherwise the end of a longer text would stay
   note.open(file, "note")
   note.write("Paid in cash")
   if file.close() <> 0 then messagebox("Archive", "It couldn't be saved.")
end subroutine
