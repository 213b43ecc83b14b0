// A test file with a process of its own ends with its window still open to the documents. Each request that the closing window
// ends is made anew at once, and the process would never end.
import { terminate } from 'firebase/firestore'
import { afterAll } from 'vitest'
import { db } from '#utils/db'

afterAll(() => terminate(db))
