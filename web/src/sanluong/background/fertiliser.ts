// The map's theme and the dossier's tab ask for the fertiliser programme before its own tab is opened.
import '#sanluong/fertiliser'
