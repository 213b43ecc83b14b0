// The map's themes and the lot dossier ask for the roadmap before its own tab is opened.
import '#sanluong/planning/planning'
