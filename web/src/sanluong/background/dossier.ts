import '#sanluong/dossier'
