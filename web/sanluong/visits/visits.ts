// `SanluongMonitoring`: visits to garden lots, with what was looked at, found and photographed.
import { type LotVisit, VISITS } from '#records/lot-visits'
import { collection, db, deleteDoc, doc, setDoc } from '#utils/db'
import { takePosition, uploadPhoto } from '#utils/evidence'
import { modules, publish } from '#utils/modules'
import { changed } from '#utils/news'
import { whenSaved } from '#utils/when-saved'
import type { GardenContext } from '#sanluong/context'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { keptByLot } from '#sanluong/kept-by-lot'
import type { Row } from '#sanluong/page'
import { isResult, type Result, RESULTS, resultOf } from './core/results'

export type { Result }

export type Visit = Row<LotVisit>

const page: Pick<GardenContext, 'loKey' | 'getCurrentUser'> = {
  loKey: _loKeyOf,
  getCurrentUser: () => modules.currentUser ?? null,
}
const kept = keptByLot<LotVisit>(VISITS, 'ngay')

const TOPICS = [
  { k: 'kythuatcao', n: 'Kỹ thuật cạo', i: '🔧' },
  { k: 'vesinh', n: 'Vệ sinh vườn / cỏ dại', i: '🌿' },
  { k: 'sauben', n: 'Sâu bệnh', i: '🐛' },
  { k: 'phanbon', n: 'Bón phân', i: '🧪' },
  { k: 'thietbi', n: 'Máng / chén / kiềng', i: '🥣' },
  { k: 'antoan', n: 'An toàn lao động', i: '🦺' },
  { k: 'khac', n: 'Khác', i: '📌' },
] as const

/** The day on the device's own clock: a visit is dated as the visitor reads it. */
const deviceDay = () => {
  const now = new Date()
  return [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0')).join('-')
}

export type VisitEntries = Partial<
  Pick<LotVisit, 'loCode' | 'ngay' | 'topics' | 'noiDung' | 'ketLuan' | 'deXuat' | 'gps' | 'photos'>
>

/** Stores a visit; `sent` is false while the device still holds it. */
export async function storeVisit(entries: VisitEntries): Promise<{ id: string; sent: boolean }> {
  const { loCode, ngay, topics = [], ketLuan, gps = null, photos = [] } = entries
  const noiDung = (entries.noiDung ?? '').trim()
  if (!loCode) throw new Error('Thiếu mã lô')
  if (!noiDung) throw new Error('Nhập nội dung kiểm tra')
  const { id = '', name, hoTen, username } = page.getCurrentUser() ?? {}
  const createdAt = new Date().toISOString()
  const at = doc(collection(db, VISITS))
  const visit: LotVisit = {
    loCode,
    loKey: page.loKey(loCode),
    ngay: ngay || deviceDay(),
    topics,
    noiDung,
    ketLuan: isResult(ketLuan) ? ketLuan : 'dat',
    deXuat: (entries.deXuat ?? '').trim(),
    gps,
    photos,
    createdAt,
    createdBy: id,
    createdByName: name || hoTen || username || '',
    updatedAt: createdAt,
    source: 'app-sanluong',
  }
  const sent = await whenSaved(setDoc(at, visit))
  kept.forget(visit.loKey)
  changed('lotRecords')
  return { id: at.id, sent }
}

export const SanluongMonitoring = {
  init(context: Partial<typeof page>) {
    Object.assign(page, context)
    return SanluongMonitoring
  },
  topics: () => TOPICS,
  topicOf: (key: string) => TOPICS.find(({ k }) => k === key) ?? { k: key, n: key || 'Khác', i: '📌' },
  results: () => RESULTS,
  resultOf,
  today: deviceDay,
  /** Null when the device does not say where it is. */
  async currentGps(ms = 8000): Promise<LotVisit['gps']> {
    const found = takePosition({ timeout: ms, maximumAge: 30_000 }).then(
      ({ lat, lng, acc }) => ({ lat, lng, acc }),
      () => null,
    )
    // Some browsers let a question for the right stand for ever.
    return Promise.race([found, new Promise<null>((done) => setTimeout(() => done(null), ms))])
  },
  uploadPhoto: (code: string, file: Blob) => uploadPhoto('sanluong/giamsat', code || 'lo', file),
  /** All records of a lot, also checks of fertiliser and farm work, the newest first. Fails where they cannot be read. */
  load: (code: string, force?: boolean): Promise<Visit[]> => kept.load(page.loKey(code), force),
  /** What `load` has read. */
  loaded: (code: string) => kept.loaded(page.loKey(code)),
  create: async (entries: VisitEntries) => (await storeVisit(entries)).id,
  async remove(id: string, code?: string) {
    await whenSaved(deleteDoc(doc(db, VISITS, id)))
    if (code) kept.forget(page.loKey(code))
    changed('lotRecords')
  },
  canModify: ({ createdBy }: Pick<LotVisit, 'createdBy'>, isAdmin: boolean) =>
    isAdmin || (!!createdBy && createdBy === page.getCurrentUser()?.id),
  clearCache: (code?: string) => kept.forget(code && page.loKey(code)),
}

publish({ SanluongMonitoring })
declare module '#utils/news' {
  interface News {
    /** Somebody stored or deleted visits or inventories of lots. */
    lotRecords: void
  }
}
