// Which person gets new alerts of which kind.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { type AlertRouting, COL } from '#records/garden'
import { cannotActNote, nameOfPerson } from '#records/personnel'
import { SanluongAlerts } from './alerts'
import { distinctName, positionName, allPeople, canHandleAlerts, loadPermMeta, loadPeople } from '#sanluong/people'
import { thisMoment } from '#utils/dates'
import { db, doc, getDocFromServer, runTransaction } from '#utils/db'
import { publish } from '#utils/modules'
import { byText, unaccented } from '#utils/text'

/**
 * Kind of alert to its route. A kind without an entry goes to nobody: its alerts are stored as
 * new.
 */
type Routes = NonNullable<AlertRouting['map']>

/**
 * Looks for the words anywhere in the position, without accents, so "phó giám đốc" counts as well.
 */
const isDirector = (position: string) => /giam doc|hoi dong quan tri/.test(unaccented(position))

/** Board members, or everybody while the catalog has none; whoever was saved stays in the list. */
function _alPersonOptions(savedId = '', savedName = '') {
  const active = allPeople.filter(canHandleAlerts)
  const board = active.filter((user) => isDirector(positionName(user)))
  const people = (board.length ? board : active).sort(byText(nameOfPerson))
  const options = people.map((user) => ({ value: user.id, label: `${distinctName(user)} — ${positionName(user)}` }))
  // An entry may hold a name without an id; it is then matched by name among the people on offer.
  const chosen = savedId || (people.find((user) => nameOfPerson(user) === savedName)?.id ?? '')
  // Whoever was saved but is not on offer gets an option of their own. With an id that is the id;
  // with only the name "A" the value is "ten:A", and the line below selects the same value.
  // Without this option the table would show a saved kind as assigned to nobody.
  if ((savedId || savedName) && !people.some(({ id }) => id === chosen))
    options.push({
      value: savedId || `ten:${savedName}`,
      label: `${savedName || savedId}${cannotActNote(allPeople.find(({ id }) => id === savedId)) || ' (đã lưu)'}`,
    })
  return { options, chosen: chosen || (savedName && `ten:${savedName}`) }
}

export async function openAlRoute() {
  if (!me.isAdmin) return showToast('Chỉ admin được thiết lập phân công.', 'warning')
  const place = doc(db, COL.rights, 'alert_routing')
  let stored: Routes
  /** What the person chose; undefined: nobody. */
  const chosen = new Map<string, Routes[string] | undefined>()
  try {
    // Read from the server and not from the local cache, so without a network the table does not
    // open on an old state. The people may fail to load: the table then opens with those already
    // known.
    const [found] = await Promise.all([
      getDocFromServer(place),
      loadPermMeta(),
      loadPeople({ again: false }).catch(console.warn),
    ])
    // Before the first save there is no document, and the table starts empty.
    stored = (found.data() as AlertRouting | undefined)?.map ?? {}
  } catch (error) {
    return showToast(`Không tải được phân công: ${reasonOf(error)}`, 'error')
  }

  async function saveAlRoute() {
    if (!me.isAdmin) throw new Error('Chỉ admin.')
    const stamps = { updatedAt: thisMoment().toISOString(), updatedBy: me.id }
    try {
      // Another administrator may have routed other kinds since the table was opened.
      await runTransaction(db, async (transaction) => {
        // Starts from what is stored now, not from what the table showed. Only kinds in chosen are
        // changed: if this person touched kind x and another has meanwhile routed kind y, both
        // routes remain.
        const map = { ...((await transaction.get(place)).data() as AlertRouting | undefined)?.map }
        for (const [kind, route] of chosen)
          if (route) map[kind] = route
          else delete map[kind]
        // Naming 'map' in mergeFields replaces that field as a whole. An ordinary merge would go
        // into the map key by key and keep the kinds deleted above. Fields of the document that
        // are not named stay untouched.
        transaction.set(place, { map, ...stamps }, { mergeFields: ['map', ...Object.keys(stamps)] })
      })
    } catch (error) {
      throw new Error(`Lỗi lưu: ${reasonOf(error)}`, { cause: error })
    }
    SanluongAlerts.forgetRouting()
    showToast('✅ Đã lưu phân công theo loại. Cảnh báo mới sẽ tự giao theo cấu hình.', 'success')
  }

  openDialog({
    id: 'alRouteOv',
    title: '🧭 Phân công theo loại cảnh báo',
    save: { id: 'alRouteSaveBtn', label: '💾 Lưu phân công', busy: 'Đang lưu…', run: saveAlRoute },
    // Each row shows the new choice if there is one, else the saved person. Going back to the
    // saved option puts the stored route itself into chosen, so its team or a name without an id
    // is not lost. The blank option puts undefined there, which saving turns into a deletion.
    body: () =>
      html`<div class="d-grid gap-2">
        ${[...SanluongAlerts.types(), ...SanluongAlerts.autoTypes()].map(({ k, i, n }) => {
          const { options, chosen: before } = _alPersonOptions(stored[k]?.toId, stored[k]?.name)
          const now = chosen.has(k) && chosen.get(k) !== stored[k] ? (chosen.get(k)?.toId ?? '') : before
          return html`<div class="row g-2 align-items-center">
            <label class="col-sm-5 m-0" for="alRoute-${k}">${i} ${n}</label>
            <div class="col-sm-7">
              <select
                class="form-select alRouteName"
                id="alRoute-${k}"
                data-type=${k}
                @change=${({ target }: Event) => {
                  const { value } = target as HTMLSelectElement
                  const user = allPeople.find(({ id }) => id === value)
                  const kept = value === before && value ? stored[k] : undefined // also who is no longer in the list
                  chosen.set(k, kept ?? (user && { name: nameOfPerson(user), toId: user.id }))
                }}
              >
                ${choices(options, now, '— Không chỉ định —')}
              </select>
            </div>
          </div>`
        })}
      </div>`,
  })
}

publish({ openAlRoute })
