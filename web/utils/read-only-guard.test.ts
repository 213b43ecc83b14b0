import { afterEach, expect, test } from 'vitest'
import { auth } from './backend'
import {
  addDoc,
  collection,
  db,
  deleteDoc,
  doc,
  getDoc,
  getDocFromServer,
  getDocs,
  onSnapshot,
  runTransaction,
  serverTimestamp,
  setDoc,
  updateDoc,
  writeBatch,
} from './db'
import { installGuard } from './read-only-guard'

const page = globalThis as { __RO_ACTIVE__?: boolean; currentUser?: { role?: string; _realRole?: string } }
afterEach(() => {
  page.__RO_ACTIVE__ = false
  page.currentUser = undefined
})

const note = () => doc(db, 'cansanluong_doi/d1')
const ways: Record<string, () => Promise<unknown>> = {
  setDoc: () => setDoc(note(), { n: 1 }, { merge: true }),
  updateDoc: () => updateDoc(note(), { n: 2 }),
  addDoc: () => addDoc(collection(db, 'cansanluong_doi'), { n: 3 }),
  writeBatch: () => writeBatch(db).set(note(), { n: 4 }).update(note(), 'n', 5).commit(),
  runTransaction: () => runTransaction(db, async (change) => void change.set(note(), { n: 6 })),
  deleteDoc: () => deleteDoc(note()),
}
