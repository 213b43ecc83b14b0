// The map's theme and the dossier's tab ask for the farming calendar before its own tab is opened.
import '#sanluong/farming/calendar'
