import '#danduong/voice'
