// Storage lots note what a slip had taken of them before somebody lowered it: a slip of the keys is put right, also when the lot
// has failed its tests meanwhile.
import { STORAGE_LOTS } from '#records/latex-workbook'
import { takenBy } from '#sanxuat/lytam/lot-rules'
import { onChange } from '#backend/jobs/index'

onChange(STORAGE_LOTS, ['xuat'], ({ backend, path, before: was, after: is }) => {
  const lowered = Object.entries(is.xuat ?? {}).flatMap(([slip, { kg }]) =>
    kg < (was.xuat?.[slip]?.kg ?? 0) ? [[slip, takenBy(was, slip)] as const] : [],
  )
  if (lowered.length) backend.documents.update(path, { lowered: { ...is.lowered, ...Object.fromEntries(lowered) } })
})
