// Records with their ids.
import type { Backend } from '#backend/services'
import { isDocumentId } from '#utils/text'

export type Documents = Backend['documents']
export type Where = Parameters<Documents['list']>[1]

/**
 * The id goes in last, so it wins over a field `id` in the data.
 */
export const all = <Data extends object>(documents: Documents, name: string, where?: Where) =>
  documents.list<Data>(name, where).map(({ id, data }) => ({ ...data, id }))
/**
 * Answers undefined for a missing id, one that `isDocumentId` refuses, or no document.
 */
export const one = <Data extends object>(documents: Documents, name: string, id: string | undefined) => {
  const data = id && isDocumentId(id) ? documents.get<Data>(`${name}/${id}`) : null
  return data ? { ...data, id: id! } : undefined
}
