// Field entries that a page has left on the device: loaded by the portal only while something waits.
import '#sanluong/farming/task-entry'
import '#sanluong/fertiliser/diary-entry'

export { startOutbox } from '#utils/outbox'
