import '#danduong/functions'
