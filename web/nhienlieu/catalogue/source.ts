// Where the station's figures come from: its management system, or the pump controller, whose nozzles need a fuel type.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { FUEL_CATALOGS, type SourceSettings } from '#records/fuel'
import { db, doc, getDocFromServer, runTransaction, serverTimestamp, setDoc } from '#utils/db'
import { compareText } from '#utils/text'
import { page, tenLoaiTheoId } from '#nhienlieu/page'
import { napIPS } from './load'

/**
 * Holds both the fuel type of each nozzle and the chosen source, so each of the two saves below
 * has to leave the other's field alone.
 */
const place = () => doc(db, FUEL_CATALOGS, 'ips')
const reason = (error: unknown) => reasonOf(error)

/** The choices of the nozzle table that differ from what is stored. */
const chosen = new Map<string, string>()
/**
 * Until the settings have been read, `view` draws nothing, so nobody can save over settings that
 * were not shown.
 */
let read = false

/**
 * Does nothing for a user without the right to fuel. If the settings cannot be read, the error
 * goes to the caller and `read` keeps its value. `read` is set before waiting for the controller,
 * because its first answer redraws the page and the card should already appear then.
 */
export async function open() {
  if (!me.may('fuel')) return
  page.cfgIPS = ((await getDocFromServer(place())).data() as SourceSettings | undefined) ?? {}
  read = true
  await napIPS()
}

/**
 * The stored type as text, to compare with the value of a select; '' when the nozzle has none.
 */
const storedType = (nozzle: string) => String(page.cfgIPS.voi?.[nozzle]?.loaiId ?? '')

/**
 * Puts only the nozzles changed here on the table stored at that moment, so a colleague's work on
 * other nozzles stays. A choice of '' removes the nozzle; '9' stores the number 9 with its name,
 * or `NL 9` if the name is not known.
 */
async function luuVoiIPS() {
  // A copy, because the selects can still change `chosen` while the save is under way, and the
  // transaction may run more than once.
  const changes = new Map(chosen)
  try {
    const voi = await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(place())).data() as SourceSettings | undefined
      const map = { ...stored?.voi }
      for (const [nozzle, id] of changes)
        if (id) map[nozzle] = { loaiId: Number(id), ten: tenLoaiTheoId(id) || `NL ${id}` }
        else delete map[nozzle]
      // The whole field: merged, a nozzle that was taken out would stay.
      transaction.set(place(), { voi: map, capNhat: serverTimestamp() }, { mergeFields: ['voi', 'capNhat'] })
      return map
    })
    // Only the nozzle table is replaced; the source known to the page stays.
    page.cfgIPS = { ...page.cfgIPS, voi }
    // Drops a choice only if it is still the one that was saved. If '1' was saved for a nozzle and
    // '2' was picked meanwhile, the '2' stays as an unsaved choice.
    for (const [nozzle, id] of changes) if (chosen.get(nozzle) === id) chosen.delete(nozzle)
    redraw()
    await showAlert('Đã lưu bảng vòi → loại nhiên liệu.')
  } catch (error) {
    await showAlert(`Không lưu được: ${reason(error)}`)
  }
}

/**
 * Switches to the other source. Settings that name no source count as SmartGas, so the first
 * switch leads to IPS. Up to two questions come first, and a no to either leaves everything as it
 * is.
 */
async function doiNguonIPS() {
  const nguon = page.cfgIPS.nguon === 'ips' ? 'smartgas' : 'ips'
  if (nguon === 'ips') {
    // Nozzles the controller reports that have no saved type. A type that is picked in the table
    // but not yet saved does not count.
    const open = Object.keys(page.ttIPS.voi ?? {}).filter((nozzle) => !page.cfgIPS.voi?.[nozzle])
    const text = `Vòi ${open.join(', ')} chưa gán loại nhiên liệu — giao dịch của các vòi này sẽ không rõ loại. Vẫn chuyển?`
    if (open.length && !(await ask({ title: text }))) return
  }
  const question =
    nguon === 'ips'
      ? {
          title: 'Chuyển nguồn số liệu sang IPS gửi thẳng?',
          text: 'Từ lần đồng bộ kế tiếp, số 3 ngày gần nhất sẽ tính lại từ giao dịch IPS. Số cũ trước đó giữ nguyên.',
        }
      : { title: 'Quay về lấy số từ SmartGas?' }
  if (!(await ask(question))) return
  try {
    // Merged, so that the nozzle table in the same document survives the switch.
    await setDoc(place(), { nguon, doiNguonLuc: serverTimestamp(), doiNguonBoi: me.name }, { merge: true })
    // Only after the write has succeeded, so a failed switch still shows the old source.
    page.cfgIPS = { ...page.cfgIPS, nguon }
    redraw()
  } catch (error) {
    await showAlert(`Không đổi được: ${reason(error)}`)
  }
}

/**
 * One select for each nozzle. An unsaved choice goes before the stored type, and `??` lets a
 * chosen '' stand, which means that the type is to be taken away. Picking the stored type again
 * deletes the choice, so `chosen` holds real differences only.
 */
function nozzles() {
  // Nozzles from both sides: one that has just begun to report can get a type, and one that no
  // longer reports can still lose its own.
  const keys = [...new Set([...Object.keys(page.ttIPS.voi ?? {}), ...Object.keys(page.cfgIPS.voi ?? {})])]
  // The ids become text because the values of a select are text; a number would never equal
  // `stored`.
  const types = (page.tomTat.dsLoai ?? []).map(({ id, ten }) => ({ value: String(id), label: ten }))
  return html`<table class="table k-table m-0" style="max-width:30rem" id="ipsBangVoi">
    <thead>
      <tr>
        <th>Vòi</th>
        <th>Loại nhiên liệu</th>
      </tr>
    </thead>
    <tbody>
      ${repeat(
        keys.sort(compareText),
        (key) => key,
        (key) => {
          const stored = storedType(key)
          const value = chosen.get(key) ?? stored
          // A type that the station no longer lists keeps its place.
          const offered =
            !stored || types.some((one) => one.value === stored)
              ? types
              : [...types, { value: stored, label: page.cfgIPS.voi![key]!.ten }]
          return html`<tr data-voi=${key}>
            <td><b>Vòi ${key}</b></td>
            <td>
              <select
                class="form-select form-select-sm"
                aria-label="Loại nhiên liệu của vòi ${key}"
                @change=${({ target }: Event) => {
                  const id = (target as HTMLSelectElement).value
                  if (id === stored) chosen.delete(key)
                  else chosen.set(key, id)
                  redraw()
                }}
              >
                ${choices(offered, value, '— chưa gán —')}
              </select>
            </td>
          </tr>`
        },
      )}
    </tbody>
  </table>`
}

/** The synchronisation reads three days again. Whoever corrects a nozzle that was wrong for weeks has to correct the wallets. */
const remapped = () =>
  page.cfgIPS.nguon === 'ips' && [...chosen.keys()].some(storedType)
    ? html`<p class="alert alert-warning m-0" role="status">
        Loại mới tính cho lượt đổ từ 3 ngày gần nhất. Lượt cũ hơn giữ loại cũ: nếu trước đây gán nhầm, lập phiếu điều
        chỉnh ở các ví đã bị trừ sai.
      </p>`
    : nothing

/**
 * The card for users with the right to fuel, once `open` has read the settings. The warning about
 * older fills appears only while IPS is the source and a nozzle that already had a type is being
 * changed; a first type brings no warning.
 */
export function view() {
  if (!me.may('fuel') || !read) return nothing
  const ips = page.cfgIPS.nguon === 'ips'
  return html`<details class="card" id="veIPS">
    <summary class="card-header">
      <b>Nguồn số liệu:</b> ${ips ? 'IPS gửi thẳng' : 'Trạm bơm SmartGas'}
      <span class="text-secondary">· cài đặt của quản trị</span>
    </summary>
    <div class="card-body d-grid gap-3">
      <p class="m-0 text-secondary">
        IPS không biết loại nhiên liệu của từng vòi: gán loại cho vòi trước khi lấy số từ IPS.
      </p>
      ${nozzles()} ${remapped()}
      <div class="d-flex flex-wrap gap-2">
        ${busyButton('💾 Lưu bảng vòi', luuVoiIPS, { id: 'btLuuVoi' })}
        ${busyButton(ips ? 'Quay về SmartGas' : 'Chuyển sang IPS gửi thẳng', doiNguonIPS, {
          id: 'btDoiNguon',
          look: 'btn btn-outline-secondary',
          busy: 'Đang đổi…',
        })}
      </div>
    </div>
  </details>`
}
