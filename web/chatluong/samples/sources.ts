// Where the material of the lots comes from. Lots, samples and rules hold a source's id; the factory and traceability
// pages read the same list.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import { TOLL_PARTNERS } from '#records/toll'
import { answered, collection, db, doc, getDocs, runTransaction } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { compareText } from '#utils/text'
import { refill } from '#chatluong/frame/page'
import { isUnread, labSetting, readSettings } from '#chatluong/frame/setting'
import { isEqual } from '#utils/together/merge'

const PATH = `${MATERIAL_SOURCES}/default`
/** What records from before this list name. */
const first = (): MaterialSource[] => [
  { id: 'company', name: 'Công ty', suffix: '' },
  { id: 'purchase', name: 'Thu mua', suffix: '' },
  { id: 'toll', name: 'Gia công', suffix: '' },
]
const setting = labSetting(MATERIAL_SOURCES, first)
export const materialSources: MaterialSource[] = [...setting.value]
function take(list: readonly MaterialSource[] | undefined) {
  if (!list) return
  setting.take([...list])
  refill(materialSources, list)
}

export const sourceOf = (id: string | undefined) => materialSources.find((source) => source.id === id)
/** For people; older records hold ids that no list has. */
export const sourceName = (id = '') => sourceOf(id)?.name ?? first().find((source) => source.id === id)?.name ?? id
/** Lots of such a source begin with reduced inspection. */
export const isReducedSource = (id = '') => !!sourceOf(id)?.straightReduced

export const loadMaterialSources = () =>
  readSettings(PATH, ({ sources }) => take(sources as MaterialSource[] | undefined))

/** The list as the company has it, once the server has answered. */
export const sourcesRead = () => (isUnread(PATH) ? loadMaterialSources() : undefined)

/** Replaces the list that `before` was. A refusal is thrown. */
export async function storeSources(sources: MaterialSource[], before: readonly MaterialSource[]) {
  if (!me.may('laboratory.canEditSampleQty')) throw new Error('Bạn không có quyền sửa nguồn nguyên liệu.')
  const ref = doc(db, PATH)
  await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(ref)).data()?.sources as MaterialSource[] | undefined
    if (stored && !isEqual(stored, before))
      throw new Error('Người khác vừa sửa danh sách này. Hãy đóng, mở lại rồi sửa tiếp.')
    transaction.set(ref, { sources })
  })
  take(sources)
  showToast('Đã lưu thiết lập nguồn NL!', 'success')
  redraw()
}

// ---- processing partners whose material a source may be

export const tollPartners: { id: string; name: string }[] = []
export async function loadTollPartners() {
  try {
    const { docs } = answered(await getDocs(collection(db, TOLL_PARTNERS)))
    const there = docs.map((one) => ({ id: one.id, ...one.data() }) as Record<string, string | undefined>)
    const named = there
      .filter(({ deletedAt }) => !deletedAt)
      .map(({ id, name, code }) => ({ id: id!, name: name || code || id! }))
    refill(
      tollPartners,
      named.sort((one, other) => compareText(one.name, other.name)),
    )
    redraw()
  } catch (error) {
    console.warn('load eudrTollPartners:', (error as Error).message)
  }
}

publish({ materialSources, loadMaterialSources, _isStraightReducedSource: isReducedSource })
