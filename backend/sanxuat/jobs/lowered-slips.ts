// Storage lots note what a slip had taken of them before somebody lowered it: a slip of the keys is put right, also when the lot
// has failed its tests meanwhile.
import { STORAGE_LOTS } from '#records/latex-workbook'
import { takenBy } from '#sanxuat/lytam/lot-rules'
import { onChange } from '#backend/jobs/index'

onChange(STORAGE_LOTS, ['xuat'], ({ backend, path, before, after }) => {
  const lowered = Object.entries(after.xuat ?? {}).flatMap(([slip, { kg }]) =>
    kg < (before.xuat?.[slip]?.kg ?? 0) ? [[slip, takenBy(before, slip)] as const] : [],
  )
  if (lowered.length) backend.documents.update(path, { lowered: { ...after.lowered, ...Object.fromEntries(lowered) } })
})
