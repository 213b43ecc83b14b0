// The sample books and the test sheets. What testers typed without a network is sent as soon as there is one.
import '#chatluong/samples/samples'
import '#chatluong/sheets/grades'
import { sendSheets } from '#chatluong/sheets/sheet-changes'

void sendSheets()
addEventListener('online', () => void sendSheets())
