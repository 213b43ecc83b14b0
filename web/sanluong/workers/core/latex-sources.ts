// Where the latex of a weighing comes from, by the station's `nguon`.
import type { Weighing } from '#records/weighings'

/** Ordinary latex is "thuong". */
export const latexSourceOf = ({ nguon }: Pick<Weighing, 'nguon'>) => nguon || 'thuong'

/** What a point rinsed out of its buckets belongs to no worker. */
export const laTrangThung = (weighing: Pick<Weighing, 'nguon'>) => latexSourceOf(weighing) === 'trangthung'

/** A source without a label is shown by its key. */
export const NGUON_LABEL: Record<string, string> = {
  thuong: 'Thường',
  trangthung: 'Tráng thùng',
  vuonngoai: 'Vườn ngoài',
  muvet: 'Mủ vét',
  tanthu: 'Tận thu',
}

/** Sources whose latex makes a fund, in their order, and the funds' names. */
export const NGUON_QUY = ['trangthung', 'muvet', 'tanthu'] as const
export const QUY_LABEL: Record<string, string> = {
  trangthung: 'Quỹ tráng thùng',
  muvet: 'Quỹ mủ vét',
  tanthu: 'Quỹ tận thu',
}
