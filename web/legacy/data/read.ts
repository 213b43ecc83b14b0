// Lists of documents for the modules of this page. A read that fails throws: the screens tell it apart from an empty list.
import { NO_PARTNER, PARTNER_SCOPED } from '#records/traceability'
import { modules } from '#utils/modules'
import { backEnd, type Client } from './back-end'

export type Row = Record<string, any> & { id: string }
export type Condition = readonly [field: string, operator: string, value: unknown]

export interface QueryOptions {
  where?: readonly Condition[]
  /** A field, or a field with "asc" or "desc". */
  orderBy?: string | readonly [field: string, direction?: 'asc' | 'desc']
  limit?: number
  /** The rows begin behind this value of the order, or behind this document. */
  startAfter?: unknown
  /** "server" skips the device's copy. */
  source?: 'server' | 'cache' | 'default'
}

/** A field of the document that is called `id` shows its own value. */
export const rowOf = (snapshot: { id: string; data: () => object | undefined }): Row => ({
  id: snapshot.id,
  ...snapshot.data(),
})

export function openedClient(): Client {
  const client = backEnd()
  if (!client) throw new Error('Firestore not initialized')
  return client
}

const orderOf = ({ orderBy }: QueryOptions) =>
  typeof orderBy === 'string' ? ([orderBy, 'asc'] as const) : ([orderBy?.[0], orderBy?.[1] ?? 'asc'] as const)

export function queryOf(client: Client, name: string, options: QueryOptions) {
  const { collection, db, limit, orderBy, query, startAfter, where } = client
  const [field, direction] = orderOf(options)
  return query(
    collection(db, name),
    ...(options.where ?? []).map(([path, operator, value]) => where(path, operator as '==', value)),
    ...(field ? [orderBy(field, direction)] : []),
    ...(options.limit ? [limit(options.limit)] : []),
    ...(options.startAfter === undefined ? [] : [startAfter(options.startAfter)]),
  )
}

/** A partner's accounts may ask for their own records only, by that one condition; the rest is done here. */
export async function readRows(name: string, options: QueryOptions = {}): Promise<Row[]> {
  const client = openedClient()
  const scoped = !!modules.eudrIsPartner && PARTNER_SCOPED.includes(name)
  const own: QueryOptions = { where: [['tollPartnerId', '==', modules.eudrPartnerId || NO_PARTNER]] }
  const from = queryOf(client, name, scoped ? own : options)
  const { docs } =
    options.source === 'server'
      ? await client.getDocsFromServer(from)
      : options.source === 'cache'
        ? await client.getDocsFromCache(from)
        : client.answered(await client.getDocs(from))
  const rows = docs.map(rowOf)
  if (!scoped) return rows
  const [orderBy, orderDir] = orderOf(options)
  return client.narrowed(rows, { where: options.where, orderBy, orderDir, limit: options.limit })
}

/** Lists that the server has answered while this page is open. */
const answeredWhole = new Set<string>()

/** Every record or a failure: of a list that was never asked for, the device may hold some records from elsewhere. */
export async function readWhole(name: string, options: QueryOptions = {}): Promise<Row[]> {
  const list = JSON.stringify([name, options])
  const rows = await readRows(name, answeredWhole.has(list) ? options : { ...options, source: 'server' })
  answeredWhole.add(list)
  return rows
}
