import '#danduong/guide'
