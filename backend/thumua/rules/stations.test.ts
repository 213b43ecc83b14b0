import { doc as docOfProgram, initializeFirestore, setDoc as store, writeBatch } from '@firebase/firestore/lite'
import { deleteApp, initializeApp } from 'firebase/app'
import { connectAuthEmulator, getAuth, signInWithEmailAndPassword } from 'firebase/auth'
import { expect, onTestFinished, test, vi } from 'vitest'
import { lotYield } from '#backend/sanluong/jobs/yield-reckoning'
import { outcomes, withBackend } from '#backend/testing'
import { collection, db, doc, getDoc, getDocs, setDoc } from '#utils/db'
import { auth } from '#utils/server/backend'

const day = '2026-11-03'
const place = { idphongban: 'VA', idbophan: 'VA.1' }
const weighing = { ...place, ngay: day, idnhanvien: 'CN1', idvc_phancao: 'VA1.12012_A1', nuoc: 900, nuoc_tsc: 30 }
const handover = { ...place, ngay: day, vehicleNo: '9A', tripNo: 1, nuoc: 900, updatedAt: `${day}T05:00:00Z` }

test('what the program of a weighing station writes is in the yield of that day; it reaches nothing else, and nobody writes in its place', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const truck = { importDate: day, month: '2026-11', source: 'WEX', soXe: '1-9A', donVi: 'Đội sản xuất VA' }
  const backend = await withBackend({
    'cansanluong_doi/VA': { idphongban: 'VA', ten_doi: 'Đội sản xuất VA' },
    'cansanluong_lo/VA1.12012': { idvc_danhmuc_lo: 'VA1.12012', idphongban: 'VA', dienTich: 5 },
    'cansanluong_workers/CN2': { idnhanvien: 'CN2', ten_nhanvien: 'An', ...place },
    'cansanluong_ma_cu/CN1': { idnhanvien: 'CN1', maMoi: 'CN2', at: day },
    'cansanluong_config/thung': { items: '[]' },
    'harvestData/1': { ...truck, muNuoc: 900, qkMuNuoc: 240, tongQKho: 240 },
  })
  const { documents, identity } = backend
  const write = (path: string, data: object) => () => setDoc(doc(db, path), data)
  const weighings = 'cansanluong_weighings'
  expect(await outcomes({ administrator: write(`${weighings}/x`, weighing) })).toEqual({ administrator: 'refused' })

  const account = { email: 'can-va@test.example', password: 'a scale of its own' }
  await identity.createUser({ ...account, claims: { userType: 'weighing' } })
  await signInWithEmailAndPassword(auth, account.email, account.password)
  const workers = await getDocs(collection(db, 'cansanluong_workers'))
  expect(workers.docs.map((one) => one.get('ten_nhanvien'))).toEqual(['An'])
  expect((await getDoc(doc(db, 'cansanluong_config/thung'))).exists()).toBe(true)
  const written = {
    weighing: write(`${weighings}/1`, { ...weighing, ten_nvns: null }), // as stations leave a field empty
    'without a day': write(`${weighings}/2`, { ...weighing, ngay: new Date() }),
    'hand-over': write('cansanluong_deliveries/1', handover),
    prices: write('cansanluong_config/luong_dongia', { nuoc: 1 }),
    'their reading': () => getDoc(doc(db, 'cansanluong_config/luong_dongia')),
    worker: write('cansanluong_workers/CN2', { idnhanvien: 'CN2' }),
    person: write('categoryPersonnel/x', { role: 'admin' }),
    'personal data': () => getDocs(collection(db, 'categoryPersonnel')),
    purchases: write('thumua_edit_history/1', { ngay: day }),
  }
  expect(await outcomes(written)).toEqual({
    ...Object.fromEntries(Object.keys(written).map((name) => [name, 'refused'])),
    weighing: 'ok',
    'without a day': 'ngay: không phải là chữ',
    'hand-over': 'ok',
  })

  expect(documents.get(`${weighings}/1`)).toMatchObject({ idnhanvien: 'CN2' }) // a job has found who that is by now
  const { lots, ...counted } = await lotYield(backend, { from: day, to: day, cutoff: '' })
  expect(counted).toMatchObject({ weighings: 1, deliveries: 1 })
  expect(lots).toMatchObject([{ code: 'VA1.12012', qk: 240 }])
})

test.each([
  ['weighing', 'cansanluong_weighings'],
  ['purchase', 'thumua_edit_history'],
])(
  'the program of a %s station stores all of a morning, one by one or after hours without a network',
  async (userType, name) => {
    const { documents, identity, url } = await withBackend()
    const account = { email: 'can-va@test.example', password: 'a scale of its own' }
    await identity.createUser({ ...account, claims: { userType } })
    const app = initializeApp({ apiKey: 'embedded', projectId: 'suite' }, userType)
    onTestFinished(() => deleteApp(app))
    const station = initializeFirestore(app, { host: new URL(url).host, ssl: false })
    const signIn = getAuth(app)
    connectAuthEmulator(signIn, url, { disableWarnings: true })
    await signInWithEmailAndPassword(signIn, account.email, account.password)

    for (let n = 0; n < 300; n++) await store(docOfProgram(station, `${name}/${n}`), weighing)
    const waiting = writeBatch(station)
    for (let n = 300; n < 1500; n++) waiting.set(docOfProgram(station, `${name}/${n}`), weighing)
    await waiting.commit()
    expect(documents.list(name)).toHaveLength(1500)
  },
)
