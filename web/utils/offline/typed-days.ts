// Cells of the factory's tables that a person has typed on this device and nobody has stored.
import { inDatabase } from './unsent'

/** The factory's tables, by the key of their entries: the cells of a day lie under its name until they are stored. */
export const dayTables: Partial<Record<string, string>> = {
  rolling: 'Cán kéo',
  crumbing: 'Băm tinh',
  drying: 'Sấy',
  campaigns: 'Gia công & sấy',
  bales: 'Số bành',
}
const cellsOf = /^([^/]+)\/[^/]+\/([^/]+)\/([^|]+)\|([\d-]{10})$/

/** The days with cells that this person has typed here and not stored. */
export async function typedDays(uid: string): Promise<{ table: string; factory: string; day: string }[]> {
  const keys = await inDatabase('field', (database) => database.getAllKeys('typed'))
  return (keys ?? []).flatMap((key) => {
    const [, by, table = '', factory = '', day = ''] = cellsOf.exec(String(key)) ?? []
    return by === uid && dayTables[table] ? { table, factory, day } : []
  })
}
