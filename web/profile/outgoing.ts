// Entries that a page has left on the device: any page sends them, and loads this file only while something waits.
import '#giamsatmu/entries/finding-entry'
import '#giamsatmu/minutes/minutes-entry'
import '#sanluong/alerts/alert-entry'
import '#sanluong/farming/task-entry'
import '#sanluong/fertiliser/diary-entry'
import '#sanluong/fertiliser/receipt-entry'
import '#sanluong/visits/visit-entry'
import '#sanxuat/late-entry'
import '#utils/offline/late-records'
import '#sanxuat/lines/late-sheets'
import '#vpp/cart/order-entry'

export { startOutbox } from '#utils/offline/outbox'
