// The dialog in which administrators name the kinds of documents.
import { html } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { tabBar } from '#components/page/frame'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import {
  type Category,
  DEFAULT_EXT_TYPES,
  DEFAULT_INT_TYPES,
  isBuiltIn,
  type Labels,
  REFERENCE_KINDS,
  typeKey,
} from '#kiemsoatvanban/core/document-types'
import { page } from '#kiemsoatvanban/page'
import { hideLoading, showCustomConfirm, showLoading } from '#kiemsoatvanban/ui'
import { DOC_TYPE_SETTINGS, type DocTypeSettings } from '#records/document-types'
import { db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { loadDocTypeSettings, typesOf, useTypes } from './labels'
import { merge } from '#utils/together/merge'

/**
 * The keys double as the categories, so opening and saving go through both lists by way of the
 * tabs.
 */
const tabs = [
  { key: 'external', label: 'Văn bản pháp luật' },
  { key: 'internal', label: 'Văn bản nội bộ' },
] as const

/** As the dialog first showed them, and as they are edited. */
const first: Record<Category, Labels> = { external: {}, internal: {} }
const edited: Record<Category, Labels> = { external: {}, internal: {} }
let tab: Category = 'external'
let dialog: Dialog | undefined

/** Opens only on what was read: a save over unread settings would lose them. */
export async function openDocTypeManager() {
  showLoading('Đang tải loại văn bản...')
  try {
    await loadDocTypeSettings(true)
  } catch (error) {
    // Returns before any state is touched, so a dialog that is already open keeps its edits.
    return showToast(`Không tải được loại văn bản: ${reasonOf(error)}`, 'error')
  } finally {
    hideLoading()
  }
  for (const { key } of tabs) {
    // Two calls, because typesOf builds a new object each time: edits must not reach the first
    // state, or the merge could no longer tell what was changed here.
    first[key] = typesOf(key)
    edited[key] = typesOf(key)
  }
  tab = 'external'
  // The fields of a new type are found by their ids, so an earlier dialog has to go before the
  // next one is drawn.
  dialog?.close()
  dialog = openDialog({
    id: 'docTypeManager',
    title: '🏷️ Loại văn bản',
    size: 'lg',
    // A function, so that each redraw reads the present tab and the present edits.
    body: () => html`${tabBar(tabs, tab, (key) => switchTypeMgrTab(key as Category), 'Nhóm văn bản')} ${list(tab)}`,
    save: { label: 'Lưu loại văn bản', run: () => saveDocTypes() },
    closed: () => (dialog = undefined),
  })
}

export const closeDocTypeManager = () => dialog?.close()

/**
 * Edits of the other tab stay, as both lists are kept in the state. A new type that is typed but
 * not yet added goes to whichever tab is open when it is added.
 */
export function switchTypeMgrTab(category: Category) {
  tab = category
  redraw()
}

/** The lists are drawn from their state. */
export const renderTypeList = (_category?: Category) => redraw()

/**
 * Rows are keyed by category and key, so an input is not reused for another type when a row goes
 * or the tab changes. The label is bound to defaultValue, which leaves alone what the user has
 * typed: the state holds the trimmed name, and writing that back as the value would take away a
 * space just typed between two words.
 */
const list = (category: Category) =>
  html`<table class="table k-table k-edit mt-2">
      <thead>
        <tr>
          <th>Mã</th>
          <th>Tên hiển thị</th>
          <th></th>
        </tr>
      </thead>
      <tbody>
        ${repeat(
          Object.entries(edited[category]),
          ([key]) => category + key,
          ([key, label]) =>
            html`<tr data-type=${key}>
              <td><code>${key}</code></td>
              <td>
                <input
                  class="form-control form-control-sm"
                  aria-label="Tên hiển thị của ${key}"
                  .defaultValue=${label}
                  @input=${({ target }: Event) => updateTypeLabel(category, key, (target as HTMLInputElement).value)}
                />
              </td>
              <td class="text-end">
                ${
                  isBuiltIn(category, key)
                    ? html`<small class="text-secondary">mặc định</small>`
                    : html`<button
                        type="button"
                        class="btn btn-link text-danger"
                        title="Xóa"
                        aria-label="Xóa ${label}"
                        @click=${() => removeDocType(category, key)}
                      >
                        ✕
                      </button>`
                }
              </td>
            </tr>`,
        )}
      </tbody>
    </table>
    <div class="k-bar align-items-end mt-3" @keydown=${addByEnter}>
      <div>
        <label class="form-label" for="newTypeKey">Mã (a–z, 0–9, _)</label>
        <input class="form-control" id="newTypeKey" autocapitalize="none" />
      </div>
      <div class="flex-fill">
        <label class="form-label" for="newTypeLabel">Tên hiển thị</label>
        <input class="form-control" id="newTypeLabel" />
      </div>
      <button type="button" class="btn btn-outline-secondary" @click=${() => addDocType(category)}>Thêm loại</button>
    </div>`

/**
 * Listens on the whole bar. Enter that ends an input method's composition is left alone, and so is
 * Enter on the button, which already clicks it.
 */
function addByEnter(event: KeyboardEvent) {
  if (event.key !== 'Enter' || event.isComposing || !(event.target instanceof HTMLInputElement)) return
  event.preventDefault()
  addDocType(tab)
}

/**
 * An emptied name is kept as an empty string here, and saveDocTypes refuses it later. Nothing is
 * redrawn, since the input already shows the text.
 */
export function updateTypeLabel(category: Category, key: string, label: string) {
  edited[category][key] = label.trim()
}

/**
 * Key first, then name; callers rely on this order. The dialog must be on the page, as the cast
 * hides that a field can be null.
 */
const newType = () => ['newTypeKey', 'newTypeLabel'].map((id) => document.getElementById(id) as HTMLInputElement)

export function addDocType(category: Category) {
  const fields = newType()
  const key = typeKey(fields[0]!.value)
  const label = fields[1]!.value.trim()
  if (!key || !label) return showToast('Vui lòng nhập mã và tên hiển thị', 'error')
  // Checked on the key that typeKey made, not on the typed text. External types may not take the
  // key of a citation kind either: useTypes lays those over the stored types, so the new name
  // would never show.
  if (Object.hasOwn(edited[category], key) || (category === 'external' && Object.hasOwn(REFERENCE_KINDS, key)))
    return showToast(`Mã "${key}" đã tồn tại`, 'error')
  edited[category][key] = label
  // Emptied only on success. saveDocTypes takes text that is left in the fields as the sign of a
  // refusal.
  for (const field of fields) field.value = ''
  fields[0]!.focus()
  changed()
}

/**
 * Removes the type from the edited list only; the store follows on saving, when a key that is in
 * the first state but not in the edited one counts as removed. The question appears only if
 * documents in the page's cache use the type: with one such document it names 1, with none the
 * type goes at once.
 */
export async function removeDocType(category: Category, key: string) {
  if (isBuiltIn(category, key)) return showToast('Không thể xóa loại mặc định', 'error')
  const documents = category === 'external' ? page.legalDocsCache : page.internalDocsCache
  const count = documents.filter(({ type }) => type === key).length
  const message = `Đang có ${count} văn bản sử dụng loại này. Nếu xóa, các văn bản đó sẽ hiển thị mã thay vì tên. Tiếp tục?`
  if (count && !(await showCustomConfirm({ message, icon: '🏷️' }))) return
  delete edited[category][key]
  changed()
}

function changed() {
  if (dialog) dialog.changed = true
  redraw()
}

/** Tells the dialog whether it may close. */
export async function saveDocTypes() {
  if (!me.isAdmin) {
    showToast('Chỉ quản trị viên mới có quyền thay đổi loại văn bản', 'error')
    return false
  }
  // Looks through both tabs, so an empty name in the hidden one stops the save too.
  if (tabs.some(({ key }) => Object.values(edited[key]).some((label) => !label))) {
    showToast('Vui lòng nhập mã và tên hiển thị', 'error')
    return false
  }
  // Spaces alone do not count as typed. Anything else is added to the open tab first, so that a
  // save does not silently drop it.
  if (newType().some(({ value }) => value.trim())) {
    addDocType(tab) // typed, and nobody pressed "Thêm loại"
    if (newType().some(({ value }) => value)) return false // it says why
  }
  showLoading('Đang lưu...')
  try {
    const settings = doc(db, DOC_TYPE_SETTINGS)
    // The transaction may run this function again when the settings change meanwhile, so it only
    // reads and computes; effects on the page wait until it is through.
    const now = await runTransaction(db, async (transaction) => {
      const stored = ((await transaction.get(settings)).data() ?? {}) as DocTypeSettings
      // A three-way merge against what is stored now. Say the dialog showed luat and cu, cu was
      // removed here, and someone else has since added moi: the result has luat and moi. Where
      // nothing is stored yet, the defaults stand in.
      const types = {
        externalTypes: merge({
          shown: first.external,
          mine: edited.external,
          stored: stored.externalTypes ?? DEFAULT_EXT_TYPES,
        }),
        internalTypes: merge({
          shown: first.internal,
          mine: edited.internal,
          stored: stored.internalTypes ?? DEFAULT_INT_TYPES,
        }),
      }
      // Replaces the whole document, so both lists are written even if only one was edited.
      transaction.set(settings, { ...types, updatedAt: serverTimestamp() })
      return types
    })
    // The merged types, not the edited ones: the page also gets what others have saved meanwhile.
    useTypes(now)
    showToast('Đã lưu loại văn bản thành công', 'info')
    closeDocTypeManager()
    return true
  } catch (error) {
    console.error(error)
    showToast(`Lỗi lưu: ${reasonOf(error)}`, 'error')
    // The edits are still in the state, so the user can try again.
    return false
  } finally {
    hideLoading()
  }
}
