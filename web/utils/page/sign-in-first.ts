// The sign-in and the documents' client take a phone 50 ms each: `documents-first` brings them with a breath between the two.
// Pages that begin without documents have the sign-in alone in front of their own code.
import './console-gate'
import '#utils/server/backend'
import { breathe } from './slices'

await breathe()
