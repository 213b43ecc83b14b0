// Land titles through the module object, read by the stand-in from a scan, and past the page.
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { scannedPage } from '#backend/seed/papers'
import { LAND_TITLES } from '#records/land-titles'
import { SanluongDossier } from '#sanluong/dossier'
import { db, deleteDoc, doc, setDoc } from '#utils/db'
import { ref, storage, uploadBytes } from '#utils/server/files'
import { callFunction } from '#utils/server/functions'
import { setCurrentUser } from '#utils/current-user'
import { addDays, today } from '#utils/dates'
import { settings } from '#utils/settings'
import { expiringTitles, lotsUnder } from './core/title-rules'
import { deviation, fieldsRead, hectaresOf, notesOf, type TitleReading } from './core/title-reading'
import { VN2000 } from './core/vn2000'
import { SanluongSoDat } from './land-titles'
import { doubtsOf, newDraft } from './title-draft'
import { readWithAi } from './title-reading'

/**
 * Untidy on purpose: spaces around the number, six decimals after a comma, and a blank lot code.
 * It should be kept as "CX 1", 12.3457 ha and one lot.
 */
const title = { soHieu: ' CX 1 ', loai: 'gcn', dienTich: '12,345678', loCodes: ['VA-112 007', ' '], thoiHan: '' }

test('a title is checked, kept with its lots and boundary, and two people may change it at the same time', async () => {
  const { documents } = await withBackend()
  setCurrentUser('tester', { name: 'Quản', role: 'admin' } as never)
  SanluongSoDat.invalidate()
  const refusals = [
    [{ ...title, soHieu: ' ' }, 'Nhập số hiệu sổ'],
    [{ ...title, loai: 'khac' }, 'Chọn loại giấy tờ'],
    [{ ...title, loCodes: [' '] }, 'Chọn ít nhất một lô thuộc sổ này'],
  ] as const
  // Each input breaks a single rule, so each message can only come from its own check.
  for (const [input, why] of refusals) await expect(SanluongSoDat.save(input)).rejects.toThrow(why)

  // Squaring the step bends the line, so the three corners form a real triangle. The first corner
  // is repeated in `ring` because `drawableRing` wants more than three positions.
  const pts = [0, 100, 200].map((step) => ({ x: 1_238_500 + step, y: 585_000 + step * step }))
  const { latlngs } = VN2000.ringToWgs84(pts, 105.75, 3)
  const ranh = { he: 'VN-2000' as const, ktt: 105.75, mui: 3, pts, ring: [...latlngs, latlngs[0]!] }
  const id = await SanluongSoDat.save({ ...title, ranh })
  const [shown] = await SanluongSoDat.load()
  expect(shown).toMatchObject({ soHieu: 'CX 1', dienTich: 12.3457, loKeys: ['VA112007'], createdByName: 'Quản' })
  // Lots are found by key, not by spelling: the lower-case code here and the stored "VA-112 007"
  // both give VA112007.
  expect(SanluongSoDat.forLot('va112007')).toHaveLength(1)
  expect(SanluongSoDat.clusters()[0]).toMatchObject({ label: 'CX 1', ring: { length: 4 } })
  const form = newDraft(shown)
  expect(doubtsOf(form)).toEqual([])
  // A single corner makes no boundary, so saving this text would remove the stored one; the form
  // has to ask about that.
  form.texts.toado = '1238500 585000'
  expect(doubtsOf(form)).toEqual([expect.stringContaining('ranh đang có bị xoá')])

  // Plays the second person: the stored title gains an authority and lot VA2 after `shown` was
  // loaded, and `shown` knows nothing of it.
  documents.commit([
    { set: `${LAND_TITLES}/${id}`, merge: true, data: { coQuanCap: 'Sở', loCodes: ['VA-112 007', 'VA2'] } },
  ])
  // The second argument is the title as it was first seen, which tells a person's own changes from
  // what is merely out of date. The authority was not touched here, so the stored one survives,
  // while the new note is written.
  await SanluongSoDat.save({ ...shown, loCodes: ['VA-112 007', 'VA3'], ghiChu: 'mới' }, shown)
  const stored = documents.get(`${LAND_TITLES}/${id}`)
  expect(stored).toMatchObject({ coQuanCap: 'Sở', ghiChu: 'mới', createdByName: 'Quản', ranh: { ktt: 105.75 } })
  // Mine come first, then what the other person added: VA3 is new in mine, VA2 is new in the
  // stored title, and neither pushes out the other.
  expect(stored!.loKeys).toEqual(['VA112007', 'VA3', 'VA2'])

  // Of before: hardly any members, and some of another kind.
  const old = { soHieu: 22, loai: 'gcn', loCodes: ['VA-9'], dienTich: '12,5', ranh: { ktt: 105.75 } }
  documents.commit([{ set: `${LAND_TITLES}/old`, data: old }])
  const [first] = await SanluongSoDat.load(true)
  // The old record holds no `loKeys`, so finding it by VA9 shows that the key is worked out from
  // `loCodes` on reading.
  expect(SanluongSoDat.forLot('VA9')).toEqual([first])
  expect(SanluongSoDat.clusters()[0]).toMatchObject({ label: '22', ring: null })
  await SanluongSoDat.save({ ...first, ghiChu: 'mới' }, first)
  // Saving brings the old record into the present form: the number 22 becomes text, "12,5" becomes
  // 12.5, and the missing keys and files are filled in.
  expect(documents.get(`${LAND_TITLES}/old`)).toMatchObject({
    soHieu: '22',
    dienTich: 12.5,
    loKeys: ['VA9'],
    files: [],
  })

  // The test puts no file at this path, so the title has to go even when its file is not there.
  await SanluongSoDat.remove({ id, files: [{ ten: 'a', url: '', path: 'sanluong/sodat/gone.pdf', size: 1 }] })
  expect(documents.get(`${LAND_TITLES}/${id}`)).toBeNull()
  // Saving under the id of a removed title must fail, not bring the title back.
  await expect(SanluongSoDat.save({ ...title, id })).rejects.toThrow('vừa bị người khác xoá')
})

test('the stand-in reads a printed title; a head of a team neither reads with it nor writes titles', async () => {
  const lines = [
    'Hợp đồng thuê đất',
    'Số hiệu: HĐ 7',
    'Ngày cấp: 05/04/2015',
    'Thời hạn: Lâu dài',
    'Diện tích: 123.456 m2',
  ]
  const corners = ['Kinh tuyến trục: 106 độ 15 phút', '1 1238500.25 585200.10', '2 1238600 585200', '3 1238600 585300']
  const backend = await withBackend({ [`${LAND_TITLES}/old`]: title }, { as: { uid: 'head', role: 'user' } })
  await backend.files.put('sanluong/sodat/moi/1_a.pdf', await scannedPage([...lines, ...corners]), 'application/pdf')
  const imageUrl = backend.files.url('sanluong/sodat/moi/1_a.pdf')
  // A function, because the same request is made twice: once as a plain user and once after the
  // role has changed.
  const ask = () => callFunction<{ data: TitleReading }>('extractSoDatFromImage', { imageUrl }, settings.plainRegion)
  await expect(ask()).rejects.toThrow('không có quyền')
  // These writes go straight to the database and the storage, so the refusals come from the
  // backend and not from a check in the page.
  const forged = { ...title, soHieu: 'X' }
  await expect(setDoc(doc(db, LAND_TITLES, 'x'), forged)).rejects.toMatchObject({ code: 'permission-denied' })
  await expect(deleteDoc(doc(db, LAND_TITLES, 'old'))).rejects.toMatchObject({ code: 'permission-denied' })
  await expect(uploadBytes(ref(storage, 'sanluong/sodat/moi/x.pdf'), new Uint8Array(3))).rejects.toThrow()

  // Only the stored role changes, with no new sign-in; the same request then succeeds.
  backend.documents.commit([{ set: 'categoryPersonnel/head', data: { role: 'admin' }, merge: true }])
  const { data } = await ask()
  // 106 degrees and 15 minutes are 106 + 15/60 = 106.25. The text comes back without its
  // Vietnamese marks, hence "HD 7".
  expect(data).toMatchObject({ loai: 'hdthue', soHieu: { v: 'HD 7' }, kinhTuyenTruc: { v: 106.25 } })
  expect(data.toaDo).toEqual([
    { x: 1238500.25, y: 585200.1 },
    { x: 1238600, y: 585200 },
    { x: 1238600, y: 585300 },
  ])
  expect(fieldsRead(data).map(({ field, value }) => [field, value])).toEqual([
    ['soHieu', 'HD 7'],
    ['ngayCap', '2015-04-05'],
  ])
  // The term is words and not a day, so `fieldsRead` leaves it out and it is kept in the notes
  // instead.
  expect(notesOf(data)).toBe('Thời hạn: Lau dai')
  // The point in "123.456 m2" groups thousands: 123456 square metres are 12.3456 ha.
  expect(hectaresOf(data.dienTichM2)).toBe(12.3456)
  // 10.4 against 10 is 4 percent off and passes; 10.6 is 6 percent off, beyond the limit of 5.
  expect([deviation(10.4, 10), deviation(10.6, 10)].map(({ far }) => far)).toEqual([false, true])

  // What a person has noted stays, however often the paper is read.
  const form = newDraft({ loCodes: [], ghiChu: 'Bản gốc ở két A', files: [{ url: imageUrl }] } as never)
  await readWithAi(form)
  // The second reading must not add the term to the notes again. It is left pending so that the
  // number can be typed meanwhile; the typed "HĐ 7" differs from the "HD 7" on the scan, which
  // shows whose value won.
  const reading = readWithAi(form)
  form.texts.soHieu = 'HĐ 7' // typed while the paper is being read
  await reading
  expect(form.texts).toMatchObject({ soHieu: 'HĐ 7', ghiChu: 'Bản gốc ở két A\nThời hạn: Lau dai' })
})

test('a boundary whose columns were exchanged is asked about before it is stored', () => {
  const center = { lat: 11.2, lng: 106.53 }
  // Fixes the lot's centre close to the corners below, so the distance depends only on the order
  // of the columns.
  vi.spyOn(SanluongDossier, 'resolve').mockReturnValue({ center, lo: {} } as never)
  const form = newDraft({ loCodes: ['VA1'] } as never)
  form.texts.toado = '1238500 585000\n1238600 585000\n1238600 585100'
  expect(doubtsOf(form)).toEqual([])
  // With the columns exchanged the corners land more than 50 km away, the only range whose warning
  // contains "X↔Y".
  form.texts.swap = '1'
  expect(doubtsOf(form)).toEqual([expect.stringContaining('X↔Y')])
})

test('terms end after their last day; a boundary finds the lots that it touches', () => {
  const day = today()
  // Yesterday has expired, today has not, day 90 is still within the term asked for, and day 91
  // and the empty end fall out.
  const titles = [-1, 0, 90, 91].map((days) => ({ thoiHan: addDays(day, days) }))
  expect(expiringTitles([...titles, { thoiHan: '' }], 90, day).map(({ _hetHan }) => _hetHan)).toEqual([
    true,
    false,
    false,
  ])
  expect(expiringTitles(titles, 0, day)).toHaveLength(2)

  const square = (west: number, south: number) => [
    [west, south],
    [west + 1, south],
    [west + 1, south + 1],
    [west, south + 1],
    [west, south],
  ]
  // The empty `loCode` makes `lotsUnder` fall back on `code`.
  const plot = (code: string, west: number) =>
    ({ code, loCode: '', geometry: { type: 'Polygon', coordinates: [square(west, 0)] } }) as never
  const plots = [plot('far', 5), plot('beside', 1.5), plot('in', 0.2)]
  // The boundary spans 0.5 to 1.5 from west to east. "beside" starts at 1.5 and shares only an
  // edge, which counts as touching; "far" starts at 5 and is ruled out by its box.
  expect(lotsUnder(square(0.5, 0.5), plots)).toEqual(['beside', 'in'])
})
