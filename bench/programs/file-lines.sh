exec wc -l <lines.txt
