// The documents' SDK is half of what a page's start computes. The build puts this file in front of the page's own
// (`tools/every-page`): between the two the browser draws and answers.
import './sign-in-first'
import '#utils/db'
import { breathe } from './slices'

await breathe()
