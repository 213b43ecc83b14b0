// The sample books and the test sheets. What testers typed without a network is sent as soon as there is one.
import '#src/chatluong/samples/samples'
import '#src/chatluong/sheets/grades'
import { sendSheets } from '#src/chatluong/sheets/sheet-changes'

void sendSheets()
addEventListener('online', () => void sendSheets())
