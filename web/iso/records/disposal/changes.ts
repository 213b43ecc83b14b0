// How a record ends: its disposal is proposed and approved, then its file goes; or it is deleted as a whole.
import { changeRecord, recordPlace } from '#iso/records/trail/entries'
import type { IsoRecord } from '#records/iso-records'
import { serverTimestamp, updateDoc } from '#utils/db'
import { deleteObject, fileAt } from '#utils/server/files'
import { me } from '#utils/me'

/** `added`: what its trail says behind the reason. */
export const requestDisposition = (id: string, reason: string, added = '') =>
  changeRecord(id, ({ status }) => {
    if (status === 'pending_disposal') throw new Error('Hồ sơ này đang chờ duyệt thanh lý.')
    if (status === 'disposed') throw new Error('Hồ sơ này đã thanh lý.')
    return {
      fields: {
        status: 'pending_disposal',
        dispositionRequestedBy: me.id,
        dispositionRequestedAt: serverTimestamp(),
        dispositionReason: reason,
      },
      entry: { action: 'disposition_request', comment: reason + added },
    }
  })

export const withdrawDisposition = (id: string) =>
  changeRecord(id, ({ status }) => {
    if (status !== 'pending_disposal') throw new Error('Hồ sơ này không còn chờ duyệt thanh lý.')
    return {
      fields: {
        status: 'active',
        dispositionRequestedBy: null,
        dispositionRequestedAt: null,
        dispositionReason: null,
      },
      entry: { action: 'disposition_cancelled', comment: 'Admin hủy đề xuất thanh lý' },
    }
  })

/** Disposed of, but its file could not be deleted yet. */
export const keepsFile = ({ status, filePath }: IsoRecord) => status === 'disposed' && !!filePath

/**
 * Of the file that the person has looked at: what was put in its place since then cannot be brought back. The record names
 * its file until that is gone: who tries again after a failure goes on with the file.
 */
export async function approveDisposition(record: IsoRecord, remark: string) {
  const { id, filePath } = record
  if (!keepsFile(record))
    await changeRecord(id, ({ status, filePath: now }) => {
      if (status !== 'pending_disposal') throw new Error('Hồ sơ này không còn chờ duyệt thanh lý.')
      if ((now || '') !== (filePath || ''))
        throw new Error('Hồ sơ vừa có tệp mới. Đóng hộp này, xem tệp rồi hãy quyết định.')
      return {
        fields: {
          status: 'disposed',
          dispositionApprovedBy: me.id,
          dispositionApprovedAt: serverTimestamp(),
          disposedAt: serverTimestamp(),
        },
        entry: { action: 'disposition_approved', comment: remark },
      }
    })
  if (!filePath) return
  try {
    await deleteObject(fileAt(filePath))
  } catch (error) {
    if ((error as { code?: string }).code !== 'storage/object-not-found')
      throw new Error('Đã duyệt thanh lý, nhưng chưa xoá được file. Hãy bấm lại để xoá file.', { cause: error })
  }
  await updateDoc(recordPlace(id), { fileUrl: null, filePath: null, updatedAt: serverTimestamp() })
}

/** The back end deletes its file. */
export const removeRecord = (id: string) =>
  changeRecord(id, ({ recordCode = '', title = '' }) => ({
    fields: null,
    entry: { action: 'delete', comment: `Xoá hồ sơ vĩnh viễn (${recordCode} — ${title})` },
  }))
