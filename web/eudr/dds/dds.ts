// Due-diligence statements: made for a delivery instruction, filed, signed, and exported for the EU's information system.
import { redraw } from '#components/screens'
import type { Statement } from '#records/statements'
import { publish } from '#utils/modules'
import { removeStatement, setStatus } from './statement-changes'
import { book } from './statement-store'

export const EudrDDS = {
  load: book.latest,
  ensureLoaded: book.ensureLoaded,
  getItems: (): readonly Statement[] => book.rows,
  getById: (id: string | undefined) => book.byId(id),
  /** Have they been loaded? */
  daNap: () => !!book.loadedAt(),
  render: redraw,
  openModal: async (id?: string) => (await import('./statement-form')).openModal(id),
  setStatus,
  remove: removeStatement,
  exportPDF: async (id: string) => (await import('./statement-paper')).exportPDF(id),
  signDDS: async (id: string) => (await import('./statement-paper')).signDDS(id),
  exportGeoJSON: async (id: string) => (await import('./statement-geojson')).exportGeoJSON(id),
}

publish({ EudrDDS })
