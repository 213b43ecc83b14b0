// `SanluongMonitoring`: visits to garden lots, with what was looked at, found and photographed.
import type { Declaration } from '#records/declaration'
import { LOT_VISIT_FIELDS, type LotVisit, GARDEN_VISITS } from '#records/lot-visits'
import { nameOfPerson } from '#records/personnel'
import { newCode } from '#utils/codes'
import { completeRecord } from '#utils/documents/complete'
import { showDay, thisMoment, today } from '#utils/dates'
import { db, deleteDoc, doc } from '#utils/db'
import { faultOf } from '#utils/documents/declared'
import { photoPath, shrinkPicture, takePosition, uploadPhoto } from '#utils/offline/evidence'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { changed, onChanged } from '#utils/news'
import type { Picture } from '#utils/offline/outbox'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { keptByLot } from '#sanluong/kept-by-lot'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import type { WithId } from '#sanluong/page'
import { joinWaiting, visitEntry } from './visit-entry'
import { isVisitResult, type VisitResult, VISIT_RESULTS, resultOf } from './core/results'

export type { VisitResult }

export type Visit = WithId<LotVisit>

const kept = keptByLot<LotVisit>(GARDEN_VISITS, 'ngay', (stored) =>
  completeRecord<LotVisit>(LOT_VISIT_FIELDS as Declaration, stored),
)

const TOPICS = [
  { k: 'kythuatcao', n: 'Kỹ thuật cạo', i: '🔧' },
  { k: 'vesinh', n: 'Vệ sinh vườn / cỏ dại', i: '🌿' },
  { k: 'sauben', n: 'Sâu bệnh', i: '🐛' },
  { k: 'phanbon', n: 'Bón phân', i: '🧪' },
  { k: 'thietbi', n: 'Máng / chén / kiềng', i: '🥣' },
  { k: 'antoan', n: 'An toàn lao động', i: '🦺' },
  { k: 'khac', n: 'Khác', i: '📌' },
] as const

export type VisitEntries = Partial<
  Pick<LotVisit, 'loCode' | 'ngay' | 'topics' | 'noiDung' | 'ketLuan' | 'deXuat' | 'gps' | 'photos'>
>

/** Stores a visit; `sent` is false while it waits on the device, with the photos that the network did not take. */
export async function storeVisit(
  entries: VisitEntries,
  pictures: readonly Picture[] = [],
): Promise<{ id: string; sent: boolean }> {
  const { loCode, ngay, topics = [], ketLuan, gps = null, photos = [] } = entries
  const noiDung = (entries.noiDung ?? '').trim()
  if (!loCode) throw new Error('Thiếu mã lô')
  if (!noiDung) throw new Error('Nhập nội dung kiểm tra')
  // Without a network the server would say so hours later, when nobody has the form any more.
  const wrongDay = faultOf(LOT_VISIT_FIELDS, 'ngay', ngay)
  if (wrongDay && !wrongDay.unlikely) throw new Error(wrongDay.text)
  const user = me.record
  const createdAt = thisMoment().toISOString()
  const visit: Visit = {
    id: newCode(),
    loCode,
    loKey: lotKeyOf(loCode),
    ngay: ngay || today(),
    topics,
    noiDung,
    ketLuan: isVisitResult(ketLuan) ? ketLuan : 'dat',
    deXuat: (entries.deXuat ?? '').trim(),
    gps,
    photos,
    createdAt,
    createdBy: user?.id ?? '',
    createdByName: nameOfPerson(user),
    updatedAt: createdAt,
    source: 'app-sanluong',
  }
  const title = `Đi lô ${loCode} · ${showDay(visit.ngay)}`
  const sent = await visitEntry.save(visit, { title, says: [noiDung, visit.deXuat], photos: [...pictures] })
  kept.forget(visit.loKey)
  changed('lotRecords')
  return { id: visit.id, sent }
}

export const SanluongMonitoring = {
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongMonitoring,
  topics: () => TOPICS,
  topicOf: (key: string) => TOPICS.find(({ k }) => k === key) ?? { k: key, n: key || 'Khác', i: '📌' },
  results: () => VISIT_RESULTS,
  resultOf,
  today,
  /** Null when the device does not say where it is. */
  async currentGps(ms = 8000): Promise<LotVisit['gps']> {
    const found = takePosition({ timeout: ms, maximumAge: 30_000 }).then(
      ({ lat, lng, acc }) => ({ lat, lng, acc }),
      () => null,
    )
    // Some browsers let a question for the right stand for ever.
    return Promise.race([found, new Promise<null>((done) => setTimeout(() => done(null), ms))])
  },
  /** For a photo that the line did not take. */
  waitingPhoto: async (code: string, file: Blob): Promise<Picture> => ({
    path: photoPath('sanluong/giamsat', code || 'lo'),
    picture: await shrinkPicture(file).catch(() => file),
  }),
  uploadPhoto: (code: string, file: Blob) => uploadPhoto('sanluong/giamsat', code || 'lo', file),
  /** All records of a lot, also checks of fertiliser and farm work, the newest first. Fails where they cannot be read. */
  async load(code: string, force?: boolean): Promise<Visit[]> {
    const waiting = await SanluongMonitoring.waiting(code) // first: one that leaves meanwhile is among the others
    return joinWaiting<Visit>(await kept.load(lotKeyOf(code), force), waiting).sort((one, other) =>
      one.ngay < other.ngay ? 1 : one.ngay > other.ngay ? -1 : 0,
    )
  },
  /** The device's own, which are there also without a network. */
  async waiting(code: string): Promise<Visit[]> {
    const key = lotKeyNow(code)
    return (await visitEntry.waiting()).filter(({ loKey }) => lotKeyNow(loKey) === key)
  },
  /** What `load` has read. */
  loaded: (code: string) => kept.loaded(lotKeyOf(code)),
  create: async (entries: VisitEntries) => (await storeVisit(entries)).id,
  async remove(id: string, code?: string) {
    await deleteDoc(doc(db, GARDEN_VISITS, id))
    if (code) kept.forget(lotKeyOf(code))
    changed('lotRecords')
  },
  canModify: ({ createdBy }: Pick<LotVisit, 'createdBy'>, isAdmin: boolean) =>
    isAdmin || (!!createdBy && createdBy === me.id),
  clearCache: (code?: string) => kept.forget(code && lotKeyOf(code)),
}

onChanged('outbox', ({ arrived, refused }) => {
  if (arrived || refused) kept.forget()
})

publish({ SanluongMonitoring })
declare module '#utils/news' {
  interface News {
    /** Somebody stored or deleted visits or inventories of lots. */
    lotRecords: void
  }
}
