// The sign-in and the documents' client take a phone 50 ms each: `documents-first` brings them with a breath between the two.
import './backend'
import { breathe } from './slices'

await breathe()
