// The sample books and the test sheets. What testers typed without a network is sent as soon as there is one.
import '#src/chatluong/samples'
import '#src/chatluong/grades'
import { sendSheets } from '#src/chatluong/sheet-changes'

void sendSheets()
addEventListener('online', () => void sendSheets())
