// The sample books and the test sheets. What testers typed without a network is sent as soon as there is one, and when the page
// opens (`main`): not here, where nobody knows yet whose it is.
import '#chatluong/samples/samples'
import '#chatluong/sheets/grades'
import { sendSheets } from '#chatluong/sheets/sheet-sending'

addEventListener('online', () => void sendSheets())
