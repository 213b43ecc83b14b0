// Due-diligence statements: made for a delivery instruction, filed, signed, and exported for the EU's information system.
import { redraw } from '#components/screens'
import type { Statement } from '#records/statements'
import { publish } from '#utils/modules'
import { removeStatement, setStatus } from './statement-changes'
import { statementBook } from './statement-store'

export const EudrDDS = {
  load: statementBook.latest,
  ensureLoaded: statementBook.ensureLoaded,
  getItems: (): readonly Statement[] => statementBook.rows,
  getById: (id: string | undefined) => statementBook.byId(id),
  /** Have they been loaded? */
  daNap: () => !!statementBook.loadedAt(),
  render: redraw,
  openModal: async (id?: string) => (await import('./statement-form')).openModal(id),
  setStatus,
  remove: removeStatement,
  exportPDF: async (id: string) => (await import('./statement-paper')).exportPDF(id),
  signDDS: async (id: string) => (await import('./statement-paper')).signDDS(id),
  exportGeoJSON: async (id: string) => (await import('./statement-geojson')).exportGeoJSON(id),
}

publish({ EudrDDS })
