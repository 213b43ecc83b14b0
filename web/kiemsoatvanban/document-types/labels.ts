// The kinds of documents with their labels, as everybody on the page reads them.
import { redraw } from '#components/screens'
import {
  type Category,
  DEFAULT_EXT_TYPES,
  DEFAULT_INT_TYPES,
  type Labels,
  REFERENCE_KINDS,
} from '#kiemsoatvanban/core/document-types'
import { DOC_TYPE_SETTINGS, type DocTypeSettings } from '#records/document-types'
import { db, doc, getDoc, getDocFromServer } from '#utils/db'

/** Of the register's documents, and of the citations that are found in texts. */
export const TYPE_LABELS: Labels = { ...DEFAULT_EXT_TYPES, ...REFERENCE_KINDS }
const INTERNAL_TYPE_LABELS: Labels = { ...DEFAULT_INT_TYPES }

function refill(labels: Labels, now: Labels) {
  for (const key of Object.keys(labels)) delete labels[key]
  Object.assign(labels, now)
}

/** The stored ones take effect on the page; where nothing is stored, the present ones stay. */
export function useTypes({ externalTypes, internalTypes }: DocTypeSettings) {
  if (externalTypes) refill(TYPE_LABELS, { ...externalTypes, ...REFERENCE_KINDS })
  if (internalTypes) refill(INTERNAL_TYPE_LABELS, internalTypes)
  refreshTypeDropdowns()
}

/** `fresh`: from the server, and a failure is the caller's. */
export async function loadDocTypeSettings(fresh = false) {
  try {
    const settings = await (fresh ? getDocFromServer : getDoc)(doc(db, DOC_TYPE_SETTINGS))
    if (settings.exists()) useTypes(settings.data() as DocTypeSettings)
  } catch (error) {
    if (fresh) throw error
    console.warn('Doc type settings not found, using defaults', error)
  }
}

/** The types without the kinds of citations. */
export function typesOf(category: Category): Labels {
  if (category === 'internal') return { ...INTERNAL_TYPE_LABELS }
  return Object.fromEntries(Object.entries(TYPE_LABELS).filter(([key]) => !Object.hasOwn(REFERENCE_KINDS, key)))
}

/** For pickers and filters: `choices(typeChoices('external'), chosen, 'Tất cả loại')`. */
export const typeChoices = (category: Category) =>
  Object.entries(typesOf(category)).map(([value, label]) => ({ value, label }))

/** A type that nobody has named reads as its key. */
export function typeLabel(category: Category, key = '') {
  const labels = category === 'external' ? TYPE_LABELS : INTERNAL_TYPE_LABELS
  return (Object.hasOwn(labels, key) && labels[key]) || key
}

/** Pickers and filters are drawn from the labels, and keep their choice. */
export const refreshTypeDropdowns = redraw
