// The file of a record leaves the page, which its trail tells.
import { db, writeBatch } from '#utils/db'
import { safeUrl } from '#utils/html'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { noteInTrail } from './entries'

export function trackRecordDownload(id?: string, fileUrl?: string | null) {
  if (fileUrl) window.open(safeUrl(fileUrl), '_blank', 'noopener')
  if (!id || !me.writes) return
  const batch = writeBatch(db)
  noteInTrail(batch, id, { action: 'download', comment: 'Tải file qua tab Hồ sơ' })
  batch.commitLater().catch((error) => console.warn('[download]', error))
}

publish({ trackRecordDownload })
