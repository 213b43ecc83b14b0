// The page's yield engine. Catalogs come from the device, everything else from the server: what happens to lie on the
// device is not the whole period.
import { catalogNames, type CatalogName } from '#records/catalogs'
import { CatalogCache } from '#utils/catalog-cache'
import { collection, db, doc, getDoc, getDocsFromServer, query, where } from '#utils/db'
import { publish } from '#utils/modules'
import { createYieldEngine, type YieldSource } from './core/yield-engine'

const isCatalog = (name: string): name is CatalogName => (catalogNames as readonly string[]).includes(name)

const source: YieldSource = {
  async list<T>(name: string, conditions: Parameters<YieldSource['list']>[1] = []) {
    const { docs } =
      isCatalog(name) && !conditions.length
        ? await CatalogCache.get<T>(db, name)
        : await getDocsFromServer(query(collection(db, name), ...conditions.map((condition) => where(...condition))))
    return docs.map((found) => ({ id: found.id, data: found.data() as T }))
  },
  get: async <T>(path: string) => (await getDoc(doc(db, path))).data() as T | undefined,
}

export const SanluongYield = createYieldEngine()
SanluongYield.init({ db: source })

publish({ SanluongYield })
declare module '#utils/modules' {
  interface Modules {
    SanluongYield: typeof SanluongYield
  }
}
