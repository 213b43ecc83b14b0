import '#danduong/search'
