// The page's yield engine. Catalogs come from the device, everything else from the server: what happens to lie on the
// device is not the whole period.
import { isCatalog } from '#records/catalogs'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { collection, db, doc, getDoc, type Firestore } from '#utils/db'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { readMany } from '#utils/lists/whole-collection'
import { createYieldEngine, type QueryCondition, type YieldSource } from './core/yield-engine'

const sourceOf = (store: Firestore): YieldSource => ({
  async list<T>(name: string, conditions: QueryCondition[] = []) {
    if (!isCatalog(name) || conditions.length) return readMany<T>(collection(store, name), conditions)
    const { docs } = await CatalogCache.get<T>(store, name)
    return docs.map((found) => ({ id: found.id, data: found.data() as T }))
  },
  get: async <T>(path: string) => (await getDoc(doc(store, path))).data() as T | undefined,
})

const engine = createYieldEngine()
engine.init({ db: sourceOf(db) })

export const SanluongYield = {
  ...engine,
  /** `cutoff` is the cycle start: what is older does not count. */
  init: (context: { db: Firestore; cutoff?: string }) =>
    engine.init({ db: sourceOf(context.db), cutoff: context.cutoff }),
}

onChanged('yield', () => engine.forget())
publish({ SanluongYield })
