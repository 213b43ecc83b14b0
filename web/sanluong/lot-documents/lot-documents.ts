// `SanluongLoDocs`: files that belong to a garden lot.
import { LOT_DOCUMENTS, type LotDocument } from '#records/lot-documents'
import { attachFile, pathPart, removeFile } from '#utils/offline/attachments'
import { collection, db, deleteDoc, doc, setDoc } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { whenSaved } from '#utils/documents/when-saved'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { keptByLot } from '#sanluong/kept-by-lot'
import type { WithId } from '#sanluong/page'

export type StoredDocument = WithId<LotDocument>

const kept = keptByLot<LotDocument>(LOT_DOCUMENTS, 'ngay')

const KINDS = [
  { k: 'banve', n: 'Bản vẽ, sơ đồ', i: '📐' },
  { k: 'bienban', n: 'Biên bản', i: '📝' },
  { k: 'quyetdinh', n: 'Quyết định', i: '📜' },
  { k: 'hopdong', n: 'Hợp đồng', i: '🤝' },
  { k: 'anh', n: 'Ảnh', i: '🖼️' },
  { k: 'khac', n: 'Khác', i: '📎' },
] as const

export const SanluongLoDocs = {
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongLoDocs,
  kinds: () => KINDS,
  kindOf: (key: string) => KINDS.find(({ k }) => k === key) ?? KINDS.at(-1)!,
  /** The newest first. Fails where they cannot be read. */
  load: (code: string, force?: boolean): Promise<StoredDocument[]> => kept.load(lotKeyOf(code), force),
  /** What `load` has read. */
  loaded: (code: string) => kept.loaded(lotKeyOf(code)),
  async upload(code: string, file: File, { loai = 'khac' } = {}) {
    if (!code) throw new Error('Thiếu mã lô')
    const attachment = await attachFile(`sanluong/tailieu/${pathPart(code)}`, file)
    const record: LotDocument = {
      ...attachment,
      loCode: code,
      loKey: lotKeyOf(code),
      loai: SanluongLoDocs.kindOf(loai).k,
      createdBy: me.id,
      nguoi: me.name,
    }
    const at = doc(collection(db, LOT_DOCUMENTS))
    try {
      await whenSaved(setDoc.later(at, record))
    } catch (error) {
      await removeFile(attachment.duong) // no record would ever lead to it
      throw error
    }
    kept.forget(record.loKey)
    return { ...record, id: at.id }
  },
  /** The record goes first: a file without one harms nobody. */
  async remove({ id, duong, loKey }: StoredDocument) {
    await deleteDoc(doc(db, LOT_DOCUMENTS, id))
    kept.forget(loKey)
    await removeFile(duong)
  },
}

publish({ SanluongLoDocs })
