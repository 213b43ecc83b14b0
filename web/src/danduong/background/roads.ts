import '#danduong/roads'
