// Yield and the assignment ledger, for the tabs that call them by name.
import '#sanluong/assign'
import '#sanluong/yield'
