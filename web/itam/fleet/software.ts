// All programs of the company's computers, with the computers that carry each.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { openDialog } from '#components/dialog'
import { drawNow, redraw } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { reading } from '#components/tables/reading'
import { ItamAccess } from '#itam/access'
import { aggregate, softwareRows } from '#itam/core/fleet'
import { deviceById, devDeptLabel, page } from '#itam/page'
import { IT_INVENTORY, type Inventory } from '#records/it-assets'
import { today } from '#utils/dates'
import { collection, db, doc } from '#utils/db'
import { saveSheets } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { readDocuments, readWhole } from '#utils/lists/whole-collection'

/** The dialog opens again as it was left; `open`: programs whose computers are shown. */
const state = { search: '', system: false, open: new Set<string>() }

/**
 * The device's display name comes first, then the host name stored in the inventory, then the id,
 * so an inventory whose device is not in the list still gets a label. "PC-07" in department "Kho"
 * gives "PC-07 (Kho)"; without a department the brackets are left out.
 */
function labelOf(id: string, { windowsHostname }: Inventory) {
  const device = deviceById(id)
  const department = device && devDeptLabel(device)
  return `${device?.displayName || windowsHostname || id}${department ? ` (${department})` : ''}`
}

/** Of each inventory no more than its programs. */
const needed = ['windowsHostname', 'groups.software.programs'].map((fieldPath) => ({ fieldPath }))

/**
 * Without a department limit the whole collection is read, cut down to the `needed` fields. With a
 * limit the documents are fetched one by one by id.
 */
async function inventories(): Promise<{ id: string; data: Inventory }[]> {
  const all = collection(db, IT_INVENTORY)
  if (!ItamAccess.allowedDepartments()) return readWhole(all, [], { select: { fields: needed } })
  // `page.devices` is already cut to the person's reach, so its ids serve as the limit here. The
  // devices have to be listed before this runs.
  const ids = page.devices.map(({ id }) => id)
  const found = await readDocuments<Inventory>(ids.map((id) => doc(db, IT_INVENTORY, id)))
  // The position pairs an answer with its id, so the answers must stand in the order of `ids`. A
  // device without an inventory gives an empty array and drops out.
  return found.flatMap((data, at) => (data ? [{ id: ids[at]!, data }] : []))
}

/**
 * Labels are worked out while loading, not while drawing: a device renamed later keeps its old
 * label here until the programs are loaded again.
 */
const programs = reading('Lỗi:', async () =>
  aggregate(
    (await inventories()).map(({ id, data }) => ({
      id,
      label: labelOf(id, data),
      programs: data.groups?.software?.programs,
    })),
  ),
)

export const renderSwTable = redraw

/**
 * Worked out anew from `state` at every call, so the table, the count and `toggleSwDevices` agree
 * on which row has which number. Before the data is there, an empty list stands in.
 */
const shown = () => softwareRows(programs.data ?? [], state.system, state.search)

/**
 * `at` is a place in the rows as filtered now, so it is turned into the name at once. The set
 * keeps names, and an opened program stays open when a search moves it to another row.
 */
export function toggleSwDevices(at: number) {
  const name = shown().rows[at]?.name
  // `delete` answers true if the name was in the set, which closes the program; otherwise it is
  // added. A number past the last row gives no name and changes nothing.
  if (name && !state.open.delete(name)) state.open.add(name)
  redraw()
}

const wholeRow = (content: unknown) =>
  html`<tr>
    <td colspan="2">${content}</td>
  </tr>`

function body() {
  if (programs.problem)
    return wholeRow(
      html`<span class="text-danger" role="alert">Lỗi: ${programs.problem}</span>
        <button type="button" class="btn btn-outline-danger ms-2" data-again @click=${programs.load}>
          ↻ Thử lại
        </button>`,
    )
  // This has to come before the check for empty rows: `shown()` gives no rows while loading, and
  // the table would say that nothing matches.
  if (!programs.data) return wholeRow('Đang tải dữ liệu phần mềm của tất cả máy…')
  const { rows } = shown()
  if (!rows.length) return wholeRow('Không có phần mềm nào khớp')
  // The button in the row has no handler of its own: its click bubbles up to the row. The second
  // row is drawn hidden for closed programs too, but its list of computers is built just for open
  // ones.
  return rows.map(
    ({ name, publisher, devices }, at) =>
      html`<tr style="cursor:pointer" @click=${() => toggleSwDevices(at)}>
          <td class="text-wrap"><strong>${name}</strong> <small class="text-secondary">${publisher}</small></td>
          <td class="text-end">
            <span class="badge text-bg-secondary">${devices.length} máy</span>
            <button type="button" class="btn btn-link p-0" aria-expanded=${state.open.has(name)}>▸ xem máy</button>
          </td>
        </tr>
        <tr id="swdev-${at}" ?hidden=${!state.open.has(name)}>
          <td colspan="2" class="text-wrap">
            ${
              state.open.has(name)
                ? devices.map(({ label, version }) => `${label}${version && ` [${version}]`}`).join('\u00a0·\u00a0')
                : nothing
            }
          </td>
        </tr>`,
  )
}

export async function exportSwInventory() {
  if (!programs.data) return
  // The switch for system components counts here, the search text does not: the workbook can hold
  // more programs than the table shows at that moment.
  const rows = softwareRows(programs.data, state.system).rows.map(({ name, publisher, devices }) => ({
    'Phần mềm': name,
    'Nhà phát hành': publisher,
    'Số máy': devices.length,
    'Danh sách máy': devices.map(({ label }) => label).join('; '),
  }))
  await saveSheets([{ name: 'Phan mem', rows }], `ITAM_PhanMem_${today()}.xlsx`)
}

export async function openSoftwareInventory() {
  openDialog({
    id: 'ovSoftware',
    size: 'xl',
    title: '💿 Phần mềm trên toàn bộ máy',
    guard: false,
    // The count reads "12 / 340 phần mềm" when 12 rows come back with an `of` of 340, and stays
    // blank until the data is there.
    body: () => {
      const { rows, of } = shown()
      return html`<div class="k-bar align-items-center mb-2">
          ${filterSearch(
            'swSearch',
            'Tìm phần mềm, nhà phát hành',
            '🔍 Tìm phần mềm, nhà phát hành…',
            state.search,
            (value) => (state.search = value),
            'flex-fill',
          )}
          <label class="form-check m-0">
            <input
              class="form-check-input"
              id="swShowSys"
              type="checkbox"
              .checked=${state.system}
              @change=${({ target }: Event) => {
                state.system = (target as HTMLInputElement).checked
                redraw()
              }}
            />
            Cả thành phần hệ thống
          </label>
          <span id="swCount" role="status">${programs.data && `${rows.length} / ${of} phần mềm`}</span>
        </div>
        <div class="k-scroll">
          <table class="table table-hover k-table">
            <tbody>
              ${body()}
            </tbody>
          </table>
        </div>`
    },
    // Disabled under the same condition that makes `exportSwInventory` return without a file.
    buttons: () => button('📥 Xuất Excel', exportSwInventory, { disabled: !programs.data }),
  })
  // Drawn before the wait, so that the dialog stands there with its loading text. Data from an
  // earlier opening is used again and not loaded a second time.
  drawNow()
  if (!programs.data) await programs.load()
}

publish({ openSoftwareInventory, renderSwTable, toggleSwDevices, exportSwInventory })
