// Who is in charge of which teams and reception points: two dialogs, each writing one person's entry at a time.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { COL } from '#records/garden'
import { loadDoiManagers, loadToManagers } from '#sanluong/catalogs'
import { positionAndDepartment, grantees, openGrants } from '#sanluong/grant-dialog'
import { ALLDOIS, TOS } from '#sanluong/page'
import { distinctName } from '#sanluong/people'
import { teamManagers, pointManagers } from '#sanluong/rights'
import { thisMoment } from '#utils/dates'
import { arrayRemove, arrayUnion, db, doc, setDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { pointLabel } from '#utils/map/reception-points'
import { byText } from '#utils/text'
import { isProductionTeam } from '#records/units'

/**
 * What differs between the two dialogs. grant, list and open take such an object and hold no
 * knowledge of teams or points themselves.
 */
interface Grants {
  /** Its elements: the dialog `…Ov`, the search `…Search`, the list `…Body`. */
  id: string
  title: string
  /** Document of the configuration, and what the page knows of it. */
  stored: 'doi_managers' | 'to_managers'
  /**
   * Codes in charge by user id. It is the object that the rights module exports, so a change made
   * here shows wherever that object is read, without a new reading.
   */
  map: typeof teamManagers
  load: () => Promise<unknown>
  /** Search results. */
  most: number
  /**
   * Put into the messages to name the kind of unit, so it has to fit in the middle of a sentence.
   */
  what: string
  failed: string
  /** Lines of boxes. */
  lines: () => { label?: string; boxes: { code: string; label: string }[] }[]
}

const byName = byText((unit: (typeof ALLDOIS)[number]) => unit.ten_doi)

const teams: Grants = {
  id: 'doiPerm',
  title: '⚙ Người phụ trách đội',
  stored: 'doi_managers',
  map: teamManagers,
  load: loadDoiManagers,
  most: 50,
  what: 'đội',
  failed: 'Lỗi lưu phân quyền',
  // A function, so that the boxes follow the catalogue as it stands at each drawing and not as it
  // was when the module loaded.
  lines: () => {
    const box = (unit: (typeof ALLDOIS)[number]) => ({
      code: unit.idphongban,
      label: `${unit.ten_doi || unit.idphongban}${isProductionTeam(unit) ? '' : ' (PB)'}`,
    })
    const departments = ALLDOIS.filter((unit) => !isProductionTeam(unit))
    // Production teams come first and departments after them, each group by name. Both sorts work
    // on the new arrays that filter returns, so the shared ALLDOIS keeps its order.
    return [{ boxes: [...ALLDOIS.filter(isProductionTeam).sort(byName), ...departments.sort(byName)].map(box) }]
  },
}

const points: Grants = {
  id: 'toPerm',
  title: '⚙ Người phụ trách điểm tiếp nhận',
  stored: 'to_managers',
  map: pointManagers,
  load: loadToManagers,
  most: 30,
  what: 'điểm tiếp nhận',
  failed: 'Lỗi lưu phân quyền điểm tiếp nhận',
  // One line of boxes for each unit, with its own points. The copy is needed because sort works in
  // place and would reorder the shared ALLDOIS. Units without points are dropped at the end, so no
  // label stands alone.
  lines: () =>
    [...ALLDOIS]
      .sort(byName)
      .map((unit) => ({
        label: `${unit.ten_doi || unit.idphongban}:`,
        boxes: TOS.filter(({ idphongban }) => idphongban === unit.idphongban)
          .sort(byText((point) => point.ten_to))
          .map(({ idbophan, ten_to }) => ({ code: idbophan, label: pointLabel(ten_to) || idbophan })),
      }))
      .filter(({ boxes }) => boxes.length),
}

const refuse = ({ what }: Grants) => showAlert(`Chỉ admin/quản lý (vpp) được cấp quyền ${what}.`)

/**
 * Changes the page first and writes afterwards, so the box answers at once; a failed write takes
 * the change back. The right is checked here as well as in open, because the toggle functions can
 * be called without the dialog.
 */
async function grant(grants: Grants, uid: string, code: string, ticked: boolean) {
  if (!me.may('garden.grantTeams')) {
    // The browser has already flipped the box. Drawing again lets live() compare it with the map
    // and set it back.
    redraw()
    return refuse(grants)
  }
  const { map, stored, failed } = grants
  const put = (inCharge: boolean) => {
    // The code is taken out first in both cases, so ticking twice leaves no duplicate. From ['A',
    // 'B'], ticking B gives ['A', 'B'] and unticking it gives ['A'].
    const others = (map[uid] ?? []).filter((one) => one !== code)
    map[uid] = inCharge ? [...others, code] : others
    redraw()
  }
  put(ticked)
  try {
    // Single codes, so that two people who change one entry do not undo each other.
    const entry = ticked ? arrayUnion(code) : arrayRemove(code)
    const change = { map: { [uid]: entry }, updatedAt: thisMoment().toISOString() }
    // The merge leaves the entries of other people and the other fields of the document as they
    // are; without it this one entry would replace the whole map.
    await setDoc(doc(db, COL.config, stored), change, { merge: true })
  } catch (error) {
    // put reads the map afresh, so only this code is reverted. If A and B are ticked quickly and A
    // fails, B stays.
    put(!ticked) // the box must not show a right that nobody has
    await showAlert(`${failed}: ${reasonOf(error)}`)
  }
}

function list(grants: Grants) {
  const { id, map, most, what, lines } = grants
  // Tells the helper who already holds something. An empty array, as left after the last box is
  // unticked, counts as holding nothing.
  const { search, users } = grantees(id, most, (user) => !!map[user.id]?.length)
  if (!users.length)
    return search ? 'Không tìm thấy người dùng.' : `Chưa gán ai. Gõ tên/mã người dùng để tìm và gán ${what}.`
  // Worked out once per drawing and used for each person, since the boxes are the same and only
  // the ticks differ.
  const offered = lines()
  return repeat(
    users,
    (user) => user.id,
    (user) =>
      html`<fieldset class="border-top pt-2 mb-3">
        <legend class="fs-6 mb-1">
          <b>${distinctName(user)}</b> <span class="text-secondary">${positionAndDepartment(user)}</span>
        </legend>
        ${offered.map(
          ({ label, boxes }) =>
            html`<div class="d-flex flex-wrap column-gap-3">
              ${label}
              ${boxes.map(
                ({ code, label: name }) =>
                  html`<label class="form-check m-0">
                    <input
                      class="form-check-input"
                      type="checkbox"
                      .checked=${live(!!map[user.id]?.includes(code))}
                      @change=${({ target }: Event) => grant(grants, user.id, code, (target as HTMLInputElement).checked)}
                    />
                    <span class="form-check-label">${name}</span>
                  </label>`,
              )}
            </div>`,
        )}
      </fieldset>`,
  )
}

async function open(grants: Grants) {
  if (!me.may('garden.grantTeams')) return refuse(grants)
  // The list is passed as a function so that each drawing reads the map and the search text as
  // they are then.
  await openGrants({ ...grants, list: () => list(grants), again: grants === teams })
}

export const openDoiPerm = () => open(teams)
export const openToPerm = () => open(points)
export const toggleDoiPerm = (uid: string, code: string, ticked: boolean) => grant(teams, uid, code, ticked)
const toggleToPerm = (uid: string, code: string, ticked: boolean) => grant(points, uid, code, ticked)

publish({ openDoiPerm, openToPerm, toggleDoiPerm, toggleToPerm })
