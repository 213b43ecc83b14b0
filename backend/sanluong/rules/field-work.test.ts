/*
 * Puts the write rules for garden records to the test through the same client calls a page makes.
 * Each test starts a backend filled with a small company and signed in as one person, then sends
 * writes and expects either the words of a refusal or success. What goes through `documents`
 * changes the store directly and stands for what other people did meanwhile: a lot moved, a new
 * leader, a deletion. Within a test the steps build on one another, so a record accepted early
 * counts in later checks and the order of the lines matters.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import type { WorkMinutes } from '#records/field-minutes'
import type { HarvestRecord } from '#records/harvest'
import { diaryEntry } from '#sanluong/fertiliser/diary-entry'
import { receiptEntry } from '#sanluong/fertiliser/receipt-entry'
import { figuresOf } from '#sanluong/team-month/core/figures'
import { harvestDays } from '#sanluong/yield/core/harvest-days'
import { collection, db, deleteDoc, doc, setDoc, updateDoc, writeBatch } from '#utils/db'
import { addDays, today } from '#utils/dates'

/**
 * Taken once, so that the records and the ends of terms reckoned from it agree. Several cases turn
 * on the difference between this day and the one before it.
 */
const day = today()
const year = Number(day.slice(0, 4))
const at = (path: string) => doc(db, path)
const mine = { createdBy: 'an', createdByName: 'Trần An' }
/**
 * The key has to be what `lotKeyOf` makes of the code, or `isHonest` refuses the record; for this
 * code both are the same.
 */
const place = { loCode: 'VA1.12014', loKey: 'VA1.12014', idphongban: 'V', idbophan: 'V.1' }
const plan = { nam: year, doi: 'VA', vc: 'KD', dt: 9.8, dtGiam: 0, ...place }
const task = { ma: 'co', lan: 1, tu: `${year}-01-01`, den: `${year}-12-31`, kl: 9.8 }
/**
 * A new plan is accepted only under the id made of its year and its lot's key, so the path has to
 * follow `nam` and `loKey` of the plan.
 */
const planPath = `sanluong_bonphan_kh/${year}__VA1.12014`
const calendarPath = `sanluong_nongvu_kh/${year}__VA1.12014`

/**
 * Two teams with one lot each: V, whose code is VA, is led by `an`, and S, whose code is SV, is
 * not. The voucher `sv` names its team by the code alone, as older ones do.
 */
const company = {
  'categoryPersonnel/binh': { hoTen: 'Lê Bình' },
  'categoryDepartments/doi-veloa': { name: 'Đội sản xuất Veloa' },
  'appPermissions/giamsatmu_department_access': { allowAll: true, departments: [] },
  'cansanluong_doi/V': { idphongban: 'V', ten_doi: 'Đội sản xuất Veloa', prefix: 'VA' },
  'cansanluong_doi/S': { idphongban: 'S', ten_doi: 'Đội sản xuất Sarvel', prefix: 'SV' },
  'cansanluong_lo/VA1.12014': { idvc_danhmuc_lo: 'VA1.12014', idphongban: 'V', dienTich: 9.8, loaiVuon: 'KD' },
  'cansanluong_lo/SV1.12014': { idvc_danhmuc_lo: 'SV1.12014', idphongban: 'S', dienTich: 5, loaiVuon: 'KD' },
  'cansanluong_config/doi_managers': { map: { an: ['V'] } },
  [planPath]: plan,
  'sanluong_bonphan_nhap/sv': { nam: year, loai: 'nhap', doi: 'SV', kg: [500, 0, 0, 0] },
  [calendarPath]: { nam: year, ...place, viec: [task] },
}
/**
 * An ordinary user: his say over team V comes from the list in `doi_managers`, which is why later
 * steps take it away by changing that list.
 */
const leader = { uid: 'an', role: 'user', hoTen: 'Trần An' } as const

test('what a team leader writes of his lots is signed by himself, within the catalogue, and possible', async () => {
  const { documents, settled } = await withBackend(company, { as: leader })
  const diary = { ...place, ...mine, nam: year, doi: 'VA', ngay: day, lan: 1, bao: [5, 0, 0, 0], dtBon: 9.8 }
  const receipt = { ...mine, nam: year, loai: 'nhap', doi: 'VA', idphongban: 'V', ngay: day, kg: [60_000, 0, 0, 0] }
  // The tasks are one array, so a report sends them whole. Besides `baoXong` the task is repeated
  // as stored, for `onlyReports` refuses a plan in which anything else differs.
  const say = (baoXong: object) => updateDoc(at(calendarPath), { viec: [{ ...task, baoXong }] })
  const done = { ngay: day, kl: 9.8, by: 'an', byName: 'Trần An', at: 'x' }
  // Functions, so that no write starts before its turn. As each is refused, the store stays as it
  // was and no case leans on another. The larger lot shows that `dt` is measured by itself: 509.8
  // less the 500 of `dtGiam` would be 9.8 again, yet it is refused. The limit of 588 bags is 60
  // for each of the 9.8 ha in `dtBon`.
  const refusals: [string, RegExp, () => Promise<unknown>][] = [
    ['a larger lot', /gấp nhiều lần diện tích lô/, () => updateDoc(at(planPath), { dt: 509.8, dtGiam: 500 })],
    [
      'a lot that is none',
      /permission/,
      () => setDoc(at(`sanluong_bonphan_kh/${year}__VA9`), { ...plan, loCode: 'VA9' }),
    ],
    ['a second plan', /đã có kế hoạch/, () => setDoc(at('sanluong_bonphan_kh/more'), plan)],
    ['a colleague’s account', /permission/, () => setDoc(at('sanluong_bonphan_nk/a'), { ...diary, createdBy: 'binh' })],
    // The programme adds up by the key.
    ...[{ loCode: '' }, { loCode: 'VA9', loKey: 'VA9' }, { loKey: '' }].map(
      (lot): [string, RegExp, () => Promise<unknown>] => [
        `an area of no lot: ${JSON.stringify(lot)}`,
        /permission|không có trong danh mục/,
        () => setDoc(at('sanluong_bonphan_nk/a'), { ...diary, ...lot, dtBon: 45 }),
      ],
    ),
    [
      'fertiliser that lies in nobody’s garden',
      /nhiều nhất 588 bao/,
      () => setDoc(at('sanluong_bonphan_nk/a'), { ...diary, bao: [5000, 0, 0, 0] }),
    ],
    [
      'a calendar that a colleague has changed',
      /permission/,
      () => updateDoc(at(calendarPath), { updatedBy: 'binh', updatedByName: 'Lê Bình' }),
    ],
    ['2062', /Ngày bón/, () => setDoc(at('sanluong_bonphan_nk/a'), { ...diary, ngay: '2062-12-24' })],
    [
      'a receipt of 1.500 t',
      /Số kg phân/,
      () => setDoc(at('sanluong_bonphan_nhap/a'), { ...receipt, kg: [1_500_000, 0, 0, 0] }),
    ],
    [
      'a receipt of another team, by a lot of one’s own',
      /permission/,
      () =>
        setDoc(at('sanluong_bonphan_nhap/a'), {
          ...mine,
          nam: year,
          loai: 'nhap',
          doi: 'SV',
          loCode: place.loCode,
          ngay: day,
          kg: [9, 0, 0, 0],
        }),
    ],
    [
      'a receipt in another name',
      /permission/,
      () => setDoc(at('sanluong_bonphan_nhap/a'), { ...receipt, createdBy: 'binh' }),
    ],
    ['a task done by a colleague', /permission/, () => say({ ...done, by: 'binh' })],
    ['a task done next week', /sau hôm nay/, () => say({ ...done, ngay: addDays(day, 7) })],
  ]
  // One after the other, with the label as the message, so that a failure tells which case it was.
  for (const [what, words, write] of refusals) await expect(write(), what).rejects.toThrow(words)
  // A plan without an approval record counts as `lap`, which is open, and was never approved: it
  // may be changed without a reason in the history.
  await updateDoc(at(planPath), { dt: 9.5, dtGiam: 1, cocau: 'VC' })
  await setDoc(at('sanluong_bonphan_nk/a'), diary)
  // The area is judged with the rows the lot already has for the year. 48 ha alone are 4.9 times
  // the lot's 9.8; with the 9.8 of row `a`, in the same round, they make 57.8, or 5.9 times. Row
  // `a` must therefore be stored first.
  const again = setDoc(at('sanluong_bonphan_nk/b'), { ...diary, dtBon: 48 })
  await expect(again, 'with the first record five times the lot').rejects.toThrow('lớn hơn diện tích lô')
  await setDoc(at('sanluong_bonphan_nhap/a'), receipt)
  // Fewer bags on the same area are possible in themselves. What is lacking is a line in the
  // history that says why a stored row changes.
  await expect(updateDoc(at('sanluong_bonphan_nk/a'), { bao: [1, 0, 0, 0] })).rejects.toThrow(/permission/)
  await expect(deleteDoc(at('sanluong_bonphan_nhap/a'))).rejects.toThrow(/permission/)
  // `tellsWhy` looks for the reason among the records stored by the same commit, so deletion and
  // line go in one batch. The line needs the voucher's team and a `lyDo`; a lot is asked for only
  // where the rule passes one, which it does not for vouchers.
  const removed = () => {
    const told = writeBatch(db)
    told.delete(at('sanluong_bonphan_nhap/a'))
    told.set(at('sanluong_bonphan_ls/b'), { by: 'an', byName: 'Trần An', nam: year, doi: 'VA', lyDo: 'Nhầm số' })
    return told.commit()
  }
  await removed()
  await say(done)
  expect(documents.get(calendarPath)).toMatchObject({ viec: [{ baoXong: { by: 'an' } }] })

  // The lot has gone to another team before his telephone finds a line: days of before arrive, later ones do not.
  const late = { ...diary, lan: 2, dtBon: 1 }
  const lotPath = `cansanluong_lo/${place.loCode}`
  // Only the lot moves; `an` still leads V. A row that names V thus remains his by its team, and
  // `isHonest` has to ask whose the lot was on the row's day.
  documents.update(lotPath, { idphongban: 'S', idbophan: '' })
  await settled()
  await setDoc(at('sanluong_bonphan_nk/moved'), late)
  // The note is not idle: `isOfThen` wants at least one report that differs from the stored one
  // and has a day. The earlier report is his own, so he may replace it.
  await say({ ...done, ghiChu: 'xong sớm' })
  // What others wrote or said of the lot stays.
  documents.set('sanluong_lo_tailieu/a', { ...place, ngay: addDays(day, -9), createdBy: 'binh' })
  await expect(deleteDoc(at('sanluong_lo_tailieu/a'))).rejects.toThrow(/permission/)
  documents.update(calendarPath, { viec: [{ ...task, baoXong: { ...done, by: 'binh', byName: 'Lê Bình' } }] })
  // Signed properly and of a day that would do, but it would replace what `binh` said: `isOfThen`
  // lets a person change only reports of his own.
  await expect(say(done)).rejects.toThrow(/permission/)
  // Clears the colleague's report, so that the next refusal of `done` can come only from the day.
  documents.update(calendarPath, { viec: [task] })
  // V now had the lot until yesterday. The very row and report that passed above are of today, one
  // day too late.
  documents.set(`cansanluong_lo_cu/${place.loCode}`, { noi: [{ idphongban: 'V', den: addDays(day, -1) }] })
  await expect(setDoc(at('sanluong_bonphan_nk/since'), late)).rejects.toThrow(/permission/)
  await expect(say(done)).rejects.toThrow(/permission/)
  // The lot returns to V because `lotWasHis` also compares the lot's present team with the row's.
  // The following steps are to turn on the leader alone.
  documents.update(lotPath, { idphongban: 'V', idbophan: place.idbophan })

  // The team has a new leader: the same.
  documents.set('cansanluong_config/doi_managers', { map: { binh: ['V'] } })
  // `an` is no longer in charge, so `ownLot` fails and `wasHis` decides: a new row, of a day on
  // which he still led the team. That way is closed to changes of stored records.
  await setDoc(at('sanluong_bonphan_nk/late'), late)
  const voucher = { nam: year, loai: 'nhap' as const, doi: 'VA', idphongban: 'V', ngay: day, kg: [500, 0, 0, 0] }
  const line = { nam: year, loai: 'nhap', doi: 'VA', by: 'an', byName: 'Trần An' }
  const arrives = (id: string) => receiptEntry.save({ id, line, ...voucher, ...mine }, { title: 'Phiếu phân' })
  await arrives('late')
  // His time at V ends yesterday, so the row and the voucher of today, accepted a moment ago under
  // other ids, are refused.
  documents.set('cansanluong_doi_cu/an', { doi: { V: { den: addDays(day, -1), phuTrach: true } } })
  await expect(setDoc(at('sanluong_bonphan_nk/later'), late)).rejects.toThrow(/permission/)
  await expect(arrives('later')).rejects.toThrow(/permission/)
  // Put in charge again by a slip, which is taken back at once: that makes nobody the leader of the days between.
  documents.set('cansanluong_config/doi_managers', { map: { an: ['V'] } })
  // The row below is of today. If the slip had moved the end of his time from yesterday to today,
  // it would pass.
  documents.set('cansanluong_config/doi_managers', { map: { binh: ['V'] } })
  await expect(setDoc(at('sanluong_bonphan_nk/later'), late)).rejects.toThrow(/permission/)
})

// The list of managers is empty here, so that his position in the personnel records has to tell
// what he leads, and those now place him in the other team.
test('what a leader found at his tappers before he went on to another team still arrives', async () => {
  const person = { hoTen: 'Trần An', department: 'doi-sarvel', position: 'dt', status: 'active' }
  const { documents } = await withBackend(
    {
      ...company,
      'categoryDepartments/doi-sarvel': { name: 'Đội sản xuất Sarvel' },
      'categoryPositions/dt': { name: 'Đội trưởng' },
      'cansanluong_config/doi_managers': { map: {} },
    },
    { as: leader },
  )
  documents.update('categoryPersonnel/an', person)
  const texts = { doiTen: '', toId: '', toTen: '', congNhanId: 'A1', congNhan: 'A', lo: '', ghiChu: '', soCay: 0 }
  const by = { uid: 'an', nguoiNhap: 'Trần An', createdAtMs: 1 }
  const found = (ngay: string) =>
    setDoc(doc(collection(db, 'giamsatMuEntries')), { ...texts, ...by, ngay, doiId: 'V', viPham: [] })
  // Nothing tells yet that he was ever at V, so even an entry of today is refused.
  await expect(found(day)).rejects.toThrow(/người phụ trách đội/)
  // By his position alone, or as the one who had the team in charge.
  for (const charge of [{}, { phuTrach: true }]) {
    documents.set('cansanluong_doi_cu/an', { doi: { V: { den: addDays(day, -1), ...charge } } })
    // `den` is the last day that counts: an entry of that day is accepted, one of the day after is
    // not.
    await found(addDays(day, -1))
    await expect(found(day)).rejects.toThrow(/người phụ trách đội/)
  }
})

test('a team goes on with last year’s plans, and with records that name it by its code alone, or the team before it', async () => {
  // Leaves only the code and key of the lot, to build a plan whose team has to be found by `doi`:
  // `withTeam` looks for the unit whose prefix is VA and arrives at V.
  const { idphongban: _team, idbophan: _point, ...lot } = place
  const old = { nam: year, doi: 'VA', ngay: day }
  const next = `sanluong_bonphan_kh/${year + 1}__VA1.12014`
  await withBackend(
    {
      ...company,
      [planPath]: { ...plan, ...lot, idphongban: '', idbophan: '', cocau: 'VC', cocauKH: 'VC+HCVS' },
      'sanluong_bonphan_nk/va': { ...old, ...mine, loCode: place.loCode, lan: 1, bao: [5, 0, 0, 0], dtBon: 9.8 },
      // The lot was another team's then.
      'sanluong_bonphan_nk/sv': {
        ...old,
        ...mine,
        ...place,
        doi: 'SV',
        idphongban: 'S',
        idbophan: '',
        lan: 2,
        bao: [5, 0, 0, 0],
        dtBon: 1,
      },
      'sanluong_bonphan_nhap/va': { ...old, loai: 'nhap', kg: [500, 0, 0, 0] },
      'sanluong_bonphan_nhap/sv': { ...old, doi: 'SV', loai: 'nhap', kg: [500, 0, 0, 0] },
    },
    { as: leader },
  )
  const planned = { ...plan, nam: year + 1, cocau: 'VC' }
  // The company's structure may be taken over from last year's plan but not chosen: VC+HCVS is
  // stored for `year`, so VC is refused for the year after and VC+HCVS accepted.
  await expect(setDoc(at(next), { ...planned, cocauKH: 'VC' })).rejects.toThrow('Cơ cấu của công ty')
  await setDoc(at(next), { ...planned, cocauKH: 'VC+HCVS' })
  await updateDoc(at(planPath), { cocau: 'VC+HCVS' })
  // Sends a change with its reason in one commit; without fields it deletes.
  const change = (path: string, fields?: object) => {
    const told = writeBatch(db)
    if (fields) told.update(at(path), fields)
    else told.delete(at(path))
    // The seeded ids end in the team's code, so `…/sv` gives SV. The line must name the team of
    // the record, or the reason does not count for it.
    const doi = path.slice(-2).toUpperCase()
    // A random id, since lines of the history can be added but not overwritten.
    told.set(at(`sanluong_bonphan_ls/${doi}${Math.random()}`), {
      by: 'an',
      byName: 'Trần An',
      nam: year,
      doi,
      lyDo: 'Sai',
      loKey: place.loKey,
    })
    return told.commit()
  }
  // This row has no `loKey`. Such a row may be corrected without one, and any line of its team
  // with a reason will then do.
  await change('sanluong_bonphan_nk/va', { dtBon: 9 })
  // The row stays with team S, which is not his, but its lot is his now: `inheritsLot` lets him
  // correct it as long as the three fields naming the team and point remain unchanged.
  await change('sanluong_bonphan_nk/sv', { dtBon: 2 })
  await change('sanluong_bonphan_nhap/va')
  // A voucher has no lot to inherit. Its code leads to team S, and a reason does not make up for
  // that.
  await expect(change('sanluong_bonphan_nhap/sv')).rejects.toThrow(/permission/)
})

test('what a team wrote of a lot under its former code arrives late, and is corrected', async () => {
  // Takes the lot and this year's plan out of the company, to put the lot back under a new code
  // with the old one in `maCu`.
  const { 'cansanluong_lo/VA1.12014': lot, [planPath]: _now, ...others } = company
  const condition = { ...place, asOf: `${year - 1}-12-31`, updatedBy: 'an', updatedByName: 'Trần An' }
  await withBackend(
    {
      ...others,
      'cansanluong_lo/VA1.12015': { ...lot, idvc_danhmuc_lo: 'VA1.12015', maCu: ['VA1.12014'] },
      'sanluong_lo_hientrang/old': condition,
      [`sanluong_bonphan_kh/${year - 1}__VA1.12014`]: { ...plan, nam: year - 1, cocauKH: 'VC+HCVS' },
    },
    { as: leader },
  )
  const diary = { ...place, ...mine, nam: year, doi: 'VA', ngay: day, lan: 1, bao: [5, 0, 0, 0], dtBon: 9.8 }
  // The catalogue no longer has a lot of this code; the row is accepted because `maCu` of the new
  // one names it.
  await setDoc(at('sanluong_bonphan_nk/late'), diary)
  await updateDoc(at('sanluong_lo_hientrang/old'), { ghiChu: 'Đã dặm' })
  const named = { loCode: 'VA1.12015', loKey: 'VA1.12015' }
  // Last year's plan is sought by the new key first, then by the former ones. Nothing is stored
  // for VA1.12015, so the plan of VA1.12014 supplies VC+HCVS, and the new plan may carry it.
  await setDoc(at(`sanluong_bonphan_kh/${year}__VA1.12015`), { ...plan, ...named, cocauKH: 'VC+HCVS' })
})

test('nobody accepts the work of his own team, and who belongs to a team that of others only when he was chosen to', async () => {
  const minutes = (lot: string, idphongban: string, createdBy: string) =>
    setDoc(at(`sanluong_giamsat/${createdBy}-${lot}`), {
      loai: 'bonphan',
      loCode: lot,
      loKey: lot,
      idphongban,
      ngay: day,
      createdBy,
    })
  const month = (team: string) =>
    setDoc(at(`sanluong_klnt/${day.slice(0, 7)}__${team}`), { thang: day.slice(0, 7), doiId: team, chot: false })
  // One belongs to V as its leader, the other by her department; the same must hold for both. Each
  // gets a fresh backend, as the steps change lists and personnel.
  for (const person of [leader, { uid: 'cuc', role: 'user', hoTen: 'Vũ Cúc', department: 'doi-veloa' } as const]) {
    const { documents } = await withBackend(company, { as: person })
    await expect(minutes('VA1.12014', 'V', person.uid)).rejects.toThrow('không tự nghiệm thu')
    // Naming S does not help: the lot is V's.
    await expect(minutes('VA1.12014', 'S', person.uid)).rejects.toThrow('không tự nghiệm thu')
    await expect(month('V')).rejects.toThrow('không tự nghiệm thu')
    await expect(month('S')).rejects.toThrow('không tự nghiệm thu')
    // Being chosen opens the work of other teams, which was refused just before, but not that of
    // one's own.
    documents.set('sanluong_config/quyen_giamsat', { users: [person.uid] })
    await minutes('SV1.12014', 'S', person.uid)
    await month('S')
    await expect(month('V')).rejects.toThrow('không tự nghiệm thu')
    // He goes on to the supervisors: what he led until today is still not his to accept.
    documents.update(`categoryPersonnel/${person.uid}`, { department: 'giam-sat' })
    // With the department changed and the list emptied nothing ties them to V any more, yet
    // today's work and this month still fall in their time there. The refusal has other words, as
    // it rests on the past.
    documents.set('cansanluong_config/doi_managers', { map: {} })
    await expect(month('V')).rejects.toThrow('Khi đó bạn còn ở đội này')
    await expect(minutes('VA1.12014', 'V', person.uid)).rejects.toThrow('Khi đó bạn còn ở đội này')
  }
  // His account tells of no team, his number does.
  const worker = { 'cansanluong_workers/CN7': { idphongban: 'V' } }
  // The number is written small here and large in the workers' record: letter case must not hide
  // that he belongs to V.
  await withBackend({ ...company, ...worker }, { as: { uid: 'em', role: 'user', hoTen: 'Lê Em', employeeCode: 'cn7' } })
  await expect(month('V')).rejects.toThrow('không tự nghiệm thu')
  await month('S')
})

test('a supervisor locks a month in his own name, and with what the records say', async () => {
  const month = day.slice(0, 7)
  const work = { loai: 'nongvu', loaiNV: 'co', ngay: day, loCode: 'SV1.12014', loKey: 'SV1.12014', idphongban: 'S' }
  const { documents, settled } = await withBackend(
    {
      ...company,
      'sanluong_config/quyen_giamsat': { users: ['an'] },
      'cansanluong_doi/T': { ten_doi: 'Đội sản xuất Sarco' }, // the unit's name fits it, too
      'harvestData/a': { importDate: `${month}-01`, donVi: 'NT Sar', qkMuNuoc: 1200.4, tongQKho: 1200.4 },
      'harvestData/b': { importDate: `${month}-01`, donVi: 'NT Veloa', qkMuNuoc: 900, tongQKho: 900 },
    },
    { as: leader },
  )
  const minutes = (id: string, so: object, more = {}) =>
    setDoc(at(`sanluong_giamsat/${id}`), { ...work, ...mine, so, ...more })
  // 5 ha on a lot of 5 ha: the full area is allowed.
  await minutes('a', { hinhThuc: 'Vun gốc', dt: 5 })
  await expect(minutes('b', { hinhThuc: 'Vun gốc', dt: 500 })).rejects.toThrow('lớn hơn diện tích lô')
  await expect(minutes('b', { hinhThuc: 'Vun gốc', dt: -1 })).rejects.toThrow('không được âm')
  const unknown = { loCode: 'SV9.91999', loKey: 'SV9.91999' }
  await expect(minutes('b', { hinhThuc: 'Vun gốc', dt: 1 }, unknown)).rejects.toThrow('không có trong danh mục')
  // It was felled, and has left the catalogue.
  const lot = documents.get('cansanluong_lo/SV1.12014')!
  // Kept in `lot` beforehand, to be put back once the record of the felled lot has been accepted.
  documents.delete('cansanluong_lo/SV1.12014')
  await settled()
  await minutes('felled', { hinhThuc: 'Vun gốc', dt: 0.5 })
  // Otherwise its 0.5 ha would count in the month, and the figures expected below would be 5.5
  // instead of 5.
  documents.delete('sanluong_giamsat/felled')
  documents.set('cansanluong_lo/SV1.12014', lot)

  // The figures are reckoned from what is stored at this point, so the minutes above have to be
  // written first and none may follow before the month is locked.
  const days = harvestDays(documents.list<HarvestRecord>('harvestData').map(({ data }) => data))
  const records = { days, returned: [], plan: undefined, entries: [], trips: [] }
  const all = { ...records, minutes: documents.list<WorkMinutes>('sanluong_giamsat').map(({ data }) => data) }
  const figures = figuresOf(all, month, 'S', [{ idphongban: 'S', ten_doi: 'Đội sản xuất Sarvel' }])
  // Only the 1200.4 of the unit NT Sar count for S; the 900 of Veloa stay out.
  expect(figures).toMatchObject({ sl: { tong: 1200.4 }, cv: [{ nd: 'Vun gốc', kl: 5 }] })
  const lock = (more: object = {}) =>
    setDoc(at(`sanluong_klnt/${month}__S`), {
      thang: month,
      doiId: 'S',
      chot: true,
      chotAt: 'x',
      chotBy: 'an',
      chotByName: 'Trần An',
      soLieu: figures,
      ...more,
    })
  const invented = { ...figures, sl: { ...figures.sl, tong: 9_999_999 } }
  // The figures sent are held against the records, so a total that these do not give is refused as
  // out of date.
  await expect(lock({ soLieu: invented })).rejects.toThrow('vừa thay đổi')
  await expect(lock({ chotBy: 'binh', chotByName: 'Lê Bình' })).rejects.toThrow(/permission/)
  await expect(lock({ kh: { thang: -5 } })).rejects.toThrow('không được âm')
  // Each reads all records of the month.
  const many = writeBatch(db)
  const none = figuresOf({ ...records, minutes: [], days: {} }, month, 'T', [])
  for (const doiId of ['T', 'U'])
    many.set(at(`sanluong_klnt/${month}__${doiId}`), { thang: month, doiId, chot: true, soLieu: none })
  await expect(many.commit()).rejects.toThrow(/permission/)
  // The same lock with nothing altered passes, which shows that the refusals before it left no
  // locked month behind.
  await lock()
})

test('no lot has more trees than can stand on it', async () => {
  await withBackend(company, { as: leader })
  const count = (caykk: number) =>
    setDoc(at('sanluong_lo_hientrang/VA1.12014_2026-01-01'), {
      loCode: 'VA1.12014',
      loKey: 'VA1.12014',
      asOf: '2026-01-01',
      slcc: caykk,
      caykk,
      updatedBy: 'an',
    })
  // 47,780 trees on 9.8 ha are 4,876 to the hectare. With one digit less, 4,778, there are about
  // 488, which is accepted.
  await expect(count(47_780)).rejects.toThrow('4.876 cây/ha')
  await count(4778)
})

test('an outside garden has a code of its own: trucks are credited by it', async () => {
  const theirs = { ma: 'VĐ4', idphongban: 'S', lo: ['SV1.12014'] }
  await withBackend({ ...company, 'cansanluong_vuon_ngoai/VĐ4': theirs }, { as: leader })
  const garden = (id: string, more: object = {}) =>
    setDoc(at(`cansanluong_vuon_ngoai/${id}`), { ma: id, idphongban: 'V', lo: ['VA1.12014'], ...more })
  // Đ and D count as the same letter here, so VD4 collides with the stored VĐ4. The next case
  // shows that the code counts, whatever the document's id.
  await expect(garden('VD4')).rejects.toThrow('Mã VĐ4 đã có')
  await expect(garden('NEW', { ma: 'VĐ4' })).rejects.toThrow('Mã VĐ4 đã có')
  await expect(garden('NEW', { maWexKhac: 5 })).rejects.toThrow('không phải là danh sách')
  // Further codes must be free as well, and are compared in the same way.
  await expect(garden('NEW', { maWexKhac: ['VD4'] })).rejects.toThrow('đã thuộc vườn VĐ4')
  await garden('NEW', { maWexKhac: ['VLX'] })
  // Writing the garden again under its own id is no collision with itself.
  await garden('NEW', { ten: 'x' })
})

test('a stopped outside garden is not used again with lots that another one has by now', async () => {
  const garden = { idphongban: 'V', lo: ['VA1.12014'] }
  const [old, now] = [
    { ...garden, ma: 'OLD', active: false },
    { ...garden, ma: 'NOW', active: true },
  ]
  await withBackend(
    { ...company, 'cansanluong_vuon_ngoai/OLD': old, 'cansanluong_vuon_ngoai/NOW': now },
    { as: leader },
  )
  const use = (id: string, active: boolean) => updateDoc(at(`cansanluong_vuon_ngoai/${id}`), { active })
  // Both gardens name the lot VA1.12014. While NOW is active OLD cannot return, and the refusal
  // says which garden has the lot.
  await expect(use('OLD', true)).rejects.toThrow('→ NOW')
  // Has to come before the next line: stopping NOW frees the lot, and the very write that was
  // refused then passes.
  await use('NOW', false)
  await use('OLD', true)
})

test('what a colleague deleted does not come back from a phone that never heard of its arrival', async () => {
  const { documents } = await withBackend(company, { as: leader })
  const row = { ...place, ...mine, id: 'a', nam: year, doi: 'VA', ngay: day, lan: 1, bao: [5, 0, 0, 0], dtBon: 9.8 }
  // The row keeps its id `a` through each sending, which is how a repetition can be told from a
  // new row.
  const send = () => diaryEntry.save(row as Parameters<typeof diaryEntry.save>[0], { title: 'Bón phân' })
  await send()
  await send() // its answer got lost
  documents.delete('sanluong_bonphan_nk/a')
  await expect(send()).rejects.toThrow('rồi có người xóa')
  // Being told of the deletion is not enough: the refused sending must not have stored the row
  // either.
  expect(documents.list('sanluong_bonphan_nk')).toEqual([])
})
