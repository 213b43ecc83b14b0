// The forms of units and reception points.
import { html } from 'lit-html'
import { choiceGroup, choices } from '#components/choices'
import { ask, openDialog, type Dialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { saveForm } from '#components/forms/save-form'
import { redraw, typed } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { COL } from '#records/garden'
import { teams } from '#records/teams'
import { type ReceptionPoint, type Unit, isProductionTeam } from '#records/units'
import { WEIGHINGS } from '#records/weighings'
import { loadLo, loadPc, readNow, refillTeams } from '#sanluong/catalogs'
import { doiPrefix, receptionPointOf, unitOf } from '#sanluong/core/names'
import { ALLDOIS, LOS, PCS, TOS, ENDED_POINTS, unreadCatalogs, WORKERS } from '#sanluong/page'
import { countPanels } from '#sanluong/panels/core/panel-code'
import { guardEdit } from '#sanluong/rights'
import { thisMoment, today } from '#utils/dates'
import { formerlyNamed, takenPointCode, unitFault } from './core/unit-rules'
import { changedPart } from './own-part'
import { arrayUnion, collection, db, doc, getCountFromServer, query, setDoc, where } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { byText, isDocumentId } from '#utils/text'

type Kind = NonNullable<Unit['loai_donvi']>

/** What the open form is about; nothing for a new record. */
let unit: (typeof ALLDOIS)[number] | undefined
/**
 * Set when a form opens and read again by its save handler; undefined means that a new point is
 * being entered.
 */
let point: (typeof TOS)[number] | undefined

/** What the open form showed first. */
let shown: Partial<Unit & ReceptionPoint> | undefined

/** Everything that lists units is drawn anew; the lots of the map bear their names. */
export function unitsChanged() {
  // The teams are refilled from the changed units before anything is drawn from them.
  refillTeams()
  redraw()
  const { EudrPlots } = modules
  // The map is loaded again only if it already holds plots. A failure there is merely logged,
  // because the unit itself is stored by then.
  if (EudrPlots?.getPlots().length)
    EudrPlots.ensureLoaded(true).catch((error: unknown) => console.warn('[map] plots:', error))
}

/** The elements of the fields. */
const IDS: Record<string, string> = {
  ten_doi: 'doi_ten',
  loai_donvi: 'doi_loai',
  prefix: 'doi_prefix',
  idphongban: 'to_doi',
  ten_to: 'to_ten',
}

/** A deleted record does not come back because its form was still open somewhere. */
async function store(collection: string, id: string, record: object, stamps: object, before?: object) {
  // With a former record the save goes through saveForm, which gets both the old and the new
  // values; a new record is simply written with merge. Merging an edit directly would create a
  // deleted document again.
  const at = doc(db, collection, id)
  if (before) await saveForm({ at, shown: before, mine: record, stamps, idOf: (name) => IDS[name] })
  else await setDoc(at, { ...record, ...stamps }, { merge: true })
}

/**
 * An empty text means that the code can be used as a document id; anything else is the message to
 * show.
 */
const problemOfCode = (code: string) =>
  isDocumentId(code) ? '' : `Mã ${code} có ký tự không dùng được (ví dụ dấu “/”).`

const textField = (id: string, label: string, value: string | undefined, hint = '', readonly = false) =>
  html`<div>
    <label class="form-label k-req" for=${id}>${label}</label>
    <input class="form-control" id=${id} autocomplete="off" ?readonly=${readonly} .value=${unlessTyped(value)} />
    ${hint ? html`<div class="form-text">${hint}</div>` : ''}
  </div>`

/** Codes are proposed, and twins found, by the lists: without them a new record would be stored over another one. */
function knowsUnits() {
  // Both lists are needed: units for taken codes and names, points for the next free number.
  if (!unreadCatalogs.has('doi') && !unreadCatalogs.has('to')) return true
  notify('Chưa tải được danh mục đơn vị và điểm tiếp nhận. Bấm “↻ Thử lại” ở đầu trang rồi mới thêm.', 'warning')
  return false
}

// ---- units

const titles = { sanxuat: '➕ Thêm đội sản xuất', phongban: '➕ Thêm phòng ban' }

export function openDoiForm(code?: string, preset?: Kind) {
  // The catalogs are demanded only for a new unit; an edit needs just the unit itself, and an
  // unknown code ends quietly two lines on.
  if (!guardEdit() || !(code || knowsUnits())) return
  unit = unitOf(code)
  if (code && !unit) return
  const title = unit ? '✎ Sửa đơn vị' : preset ? titles[preset] : '➕ Thêm đơn vị'
  // For an existing unit the kind comes from isProductionTeam, so one stored without loai_donvi
  // still shows a choice.
  const kind = unit ? (isProductionTeam(unit) ? 'sanxuat' : 'phongban') : (preset ?? 'sanxuat')
  // This is what saveDoi compares with to find the changed fields. It stays undefined for a new
  // unit.
  shown = unit && { ten_doi: unit.ten_doi ?? '', loai_donvi: kind, prefix: doiPrefix(code) }
  const kinds = [
    { value: 'sanxuat', label: 'Đội sản xuất' },
    { value: 'phongban', label: 'Phòng ban' },
  ]
  openDialog({
    id: 'doiOv',
    title: html`<span id="doiOvTitle">${title}</span>`,
    // The body is built anew at each drawing, which is how a change of kind hides or shows the
    // prefix field. Before anything is drawn, typed gives nothing and kind decides.
    body: () =>
      html`<div class="d-grid gap-3">
        <div>
          <label class="form-label" for="doi_loai">Loại đơn vị</label>
          <select class="form-select" id="doi_loai" .value=${unlessTyped(kind)} @change=${redraw}>
            ${choices(kinds)}
          </select>
        </div>
        ${textField('doi_ten', 'Tên đơn vị', unit?.ten_doi)}
        ${textField('doi_ma', 'Mã đơn vị', unit?.idphongban, unit ? '' : 'Ví dụ DV.PB.J. Sau này không đổi được.', !!unit)}
        <div ?hidden=${(typed('doi_loai') || kind) === 'phongban'}>
          <label class="form-label" for="doi_prefix">Tiền tố mã lô</label>
          <input
            class="form-control text-uppercase"
            id="doi_prefix"
            autocomplete="off"
            placeholder="vd VA"
            .value=${unlessTyped(doiPrefix(unit?.idphongban))}
          />
        </div>
      </div>`,
    save: { id: 'doiSaveBtn', label: '💾 Lưu đơn vị', run: saveDoi },
  })
}

/**
 * Returning false keeps the dialog open with its problem shown; every refusal ends that way. The
 * checks that need no answer from the user come first, then the question about a former name, then
 * the save.
 */
async function saveDoi(dialog: Dialog) {
  const refuse = (problem: string) => {
    dialog.problem = problem
    return false
  }
  const loai_donvi = (typed('doi_loai') || 'sanxuat') as Kind
  const [ten_doi, teamId] = [typed('doi_ten'), typed('doi_ma')]
  if (!ten_doi) return refuse('Nhập tên đơn vị')
  if (!teamId) return refuse('Nhập mã đơn vị')
  if (!unit && unitOf(teamId)) return refuse(`Mã ${teamId} đã tồn tại.`)
  if (!unit && problemOfCode(teamId)) return refuse(problemOfCode(teamId))
  // The prefix field of a department is only hidden, so a prefix typed before the kind was
  // switched is dropped here.
  const prefix = loai_donvi === 'phongban' ? '' : typed('doi_prefix').toUpperCase()
  // The unit being edited is left out, or it would collide with its own name and prefix.
  const others = ALLDOIS.filter((one) => one !== unit)
  const fault = unitFault({ idphongban: teamId, ten_doi, prefix }, others, unit && { ...unit, ...shown })
  if (fault) return refuse(fault)
  // Asked only when the name differs from the one shown, so saving an unchanged name raises no
  // question.
  const former = ten_doi === shown?.ten_doi ? undefined : formerlyNamed(ten_doi, others)
  const taking = former && {
    title: `${ten_doi} là tên cũ của ${former.ten_doi || former.idphongban}`,
    text: `Nhà máy ghi sản lượng theo tên đội. Từ hôm nay sản lượng mang tên này tính cho đơn vị ${teamId}; của những ngày trước vẫn là của ${former.ten_doi || former.idphongban}.`,
    yes: 'Vẫn dùng tên này',
    no: 'Đặt tên khác',
  }
  if (taking && !(await ask(taking))) return false
  // Unchanged fields stay out of the record. If the form showed prefix JX, somebody else stored JY
  // and only the name was edited, JY survives the save.
  const record = {
    idphongban: teamId,
    ...changedPart({ ten_doi }, shown),
    ...changedPart({ loai_donvi, prefix }, shown),
    updatedAt: thisMoment().toISOString(),
  }
  try {
    // Falsy for a new unit, an unchanged name or a unit that had none; only a real renaming such
    // as "Jalvo" to "Jalvo 1" yields the old name "Jalvo".
    const old = 'ten_doi' in record && shown?.ten_doi
    const { idphongban, updatedAt, ...own } = record
    // arrayUnion adds the old name without overwriting earlier ones and without doubling it. tenTu
    // is set only when the name was formerly another unit's.
    const stamps = { idphongban, updatedAt, ...(old && { tenCu: arrayUnion(old) }), ...(former && { tenTu: today() }) }
    await store(COL.doi, unit?.id ?? teamId, own, stamps, unit)
    // The record does not carry tenCu, so the unit in memory has to be given the old name
    // separately. The unit exists here: an old name can only come from a form opened on one.
    if (old) unit!.tenCu = [...(unit!.tenCu ?? []), old]
  } catch (error) {
    return refuse(`Lỗi lưu đơn vị: ${reasonOf(error)}`)
  }
  // Assigning into the listed object keeps the fields that the record leaves out; a unit not yet
  // listed is appended instead.
  const known = unitOf(teamId)
  if (known) Object.assign(known, record)
  else ALLDOIS.push({ id: teamId, ...record })
  unitsChanged()
}

// ---- reception points

/** The next free code of a unit's points: "DV.PB.J.BP.4" after "DV.PB.J.BP.3" and "DV.PB.J.BP.3.1". */
export function nextPointCode(team: string) {
  // Closed points count as well, so a deleted point's number is not proposed again. The pattern
  // takes the last number, or the one before it if two end the code: "J.BP.7.2" gives 7, "J.BP.3"
  // gives 3, and the next is "J.BP.8". A code without a number at its end counts as 0.
  const numbers = [...TOS, ...ENDED_POINTS]
    .filter(({ idphongban }) => idphongban === team)
    .map(({ idbophan }) => Number(/(\d+)(?:\.\d+)?$/.exec(idbophan)?.[1] ?? 0))
  // The 0 makes a unit without points start at 1, since Math.max of nothing would be -Infinity.
  return `${team}.BP.${Math.max(0, ...numbers) + 1}`
}

/**
 * Follows openDoiForm, with one addition: choosing the unit proposes the code of a new point.
 */
export function openToForm(code?: string) {
  if (!guardEdit() || !(code || knowsUnits())) return
  point = receptionPointOf(code)
  if (code && !point) return
  shown = point && { idphongban: point.idphongban, ten_to: point.ten_to ?? '' }
  // Sorted as a copy, because sort would reorder the shared list itself.
  const units = [...ALLDOIS].sort(byText((one) => one.ten_doi))
  const group = (label: string, of: typeof units) =>
    choiceGroup(
      label,
      of.map(({ idphongban, ten_doi }) => ({ value: idphongban, label: ten_doi || idphongban })),
    )
  let proposed = ''
  /** A code that somebody typed stays. */
  const propose = () => {
    const field = document.getElementById('to_ma') as HTMLInputElement
    // The field is overwritten only while it still holds the last proposal. Choosing J may give
    // "J.BP.4" and then choosing V "V.BP.1"; after a change by hand the two differ and the typed
    // code is kept.
    if (point || field.value.trim() !== proposed) return
    const team = typed('to_doi')
    // Without a chosen unit both become empty, so the next choice proposes again.
    field.value = proposed = team && nextPointCode(team)
  }
  const written = `Ghi như trạm cân và ERP, ví dụ “Tổ SX 2_${Object.values(teams)[0]}”.`
  openDialog({
    id: 'toOv',
    title: html`<span id="toOvTitle">${point ? '✎ Sửa điểm tiếp nhận' : '➕ Thêm điểm tiếp nhận'}</span>`,
    body: () =>
      html`<div class="d-grid gap-3">
        <div>
          <label class="form-label k-req" for="to_doi">Đơn vị</label>
          <select class="form-select" id="to_doi" .value=${unlessTyped(point?.idphongban)} @change=${propose}>
            <option value="">— Chọn đơn vị —</option>
            ${group('— Đội sản xuất —', units.filter(isProductionTeam))}
            ${group(
              '— Phòng ban —',
              units.filter((one) => !isProductionTeam(one)),
            )}
          </select>
        </div>
        ${textField('to_ten', 'Tên điểm tiếp nhận', point?.ten_to, written)}
        ${textField('to_ma', 'Mã điểm tiếp nhận', point?.idbophan, '', !!point)}
      </div>`,
    save: { id: 'toSaveBtn', label: '💾 Lưu điểm tiếp nhận', run: saveTo },
  })
}

/** Its people, lots and panels name their team themselves: who moves the point must know that they stay behind. */
async function movesAlone(pointId: string, team: string) {
  await readNow(loadLo, loadPc)
  const counts = [
    [WORKERS, 'công nhân'],
    [LOS, 'lô'],
    [PCS, 'phần cạo'],
  ] as const
  // Only rows that name both this point and its former team count. Whoever moved them to the new
  // team beforehand is not asked.
  const left = counts.flatMap(([rows, name]) => {
    const own = (rows as readonly { idbophan?: string; idphongban?: string }[]).filter(
      (one) => one.idbophan === pointId && one.idphongban === team,
    )
    // Panels are counted by countPanels, as in the deletions, not by the number of rows.
    const count = rows === PCS ? countPanels(own as typeof PCS) : own.length
    return count ? [`${showNumber(count, 0)} ${name}`] : []
  })
  if (!left.length) return true
  const name = unitOf(team)?.ten_doi || team
  return ask({
    title: 'Chuyển điểm tiếp nhận sang đơn vị khác',
    text: `${left.join(', ')} của điểm này vẫn ghi ${name} và KHÔNG chuyển theo. Chưa chuyển chúng thì báo cáo theo đội chia điểm này làm hai.`,
    yes: 'Vẫn chuyển điểm',
    no: 'Giữ lại',
    danger: true,
  })
}

/**
 * Only the number comes from the server, not the slips. A failure is passed to the caller:
 * takesOver treats it as 0, while leftBehind lets it stop the deletion before the question.
 */
export async function countSlipsOf(field: 'idphongban' | 'idbophan', code: string) {
  const slips = await getCountFromServer(query(collection(db, WEIGHINGS), where(field, '==', code)))
  return slips.data().count
}

/** A station may have weighed for the point before it was entered here; or the code was that of one deleted long ago. */
async function takesOver(pointId: string) {
  const slips = await countSlipsOf('idbophan', pointId).catch(() => 0) // without a network the save itself says so
  if (!slips) return true
  return ask({
    title: `Đã có ${showNumber(slips)} phiếu cân mang mã ${pointId}`,
    text: 'Chúng sẽ tính cho điểm tiếp nhận này. Nếu là phiếu của một điểm cũ đã xóa, hãy dùng mã khác.',
    yes: 'Đúng là điểm này',
    no: 'Đổi mã',
  })
}

/**
 * Refusals that need only the lists come before the questions and the server. What is asked
 * depends on the case: a new point may take over slips, an existing one may leave rows behind.
 */
async function saveTo(dialog: Dialog) {
  const refuse = (problem: string) => {
    dialog.problem = problem
    return false
  }
  const [idphongban, ten_to, pointId] = [typed('to_doi'), typed('to_ten'), typed('to_ma')]
  if (!idphongban) return refuse('Chọn đội')
  if (!ten_to) return refuse('Nhập tên điểm tiếp nhận')
  if (!pointId) return refuse('Nhập mã điểm tiếp nhận')
  if (!point && receptionPointOf(pointId)) return refuse(`Mã điểm tiếp nhận ${pointId} đã tồn tại.`)
  if (!point && problemOfCode(pointId)) return refuse(problemOfCode(pointId))
  const former = ENDED_POINTS.find(({ idbophan }) => idbophan === pointId)
  // The code of a closed point is not simply free: takenPointCode compares the new entry with the
  // closed point and gives the reason for a refusal, if there is one.
  const taken = !point && former && takenPointCode({ idbophan: pointId, idphongban, ten_to }, former)
  if (taken) return refuse(taken)
  // Case and spaces do not tell names apart: "Tổ SX 3_Jalvo" and "tổ sx3_jalvo" are the same.
  const fold = (text = '') => text.toLowerCase().replace(/\s+/g, '')
  // For a new point a similar code anywhere is a twin; a similar name is one only within the same
  // unit. The last condition lets a point whose name was not changed be saved even if a namesake
  // already exists.
  const twin = TOS.find(
    (one) =>
      one !== point &&
      ((!point && fold(one.idbophan) === fold(pointId)) ||
        (one.idphongban === idphongban && fold(one.ten_to) === fold(ten_to) && fold(ten_to) !== fold(point?.ten_to))),
  )
  if (twin) return refuse(`Đã có điểm tiếp nhận ${twin.ten_to || ''} (mã ${twin.idbophan}) của đơn vị này.`)
  // A code known from a closed point has been judged above, so the question about existing slips
  // is put only for codes unknown to both lists.
  if (!point && !former && !(await takesOver(pointId))) return false
  if (point && point.idphongban !== idphongban && !(await movesAlone(pointId, point.idphongban))) return false
  // Unit and name are compared separately, so changing one does not write the other over somebody
  // else's edit.
  const record = {
    idbophan: pointId,
    ...changedPart({ idphongban }, shown),
    ...changedPart({ ten_to }, shown),
    updatedAt: thisMoment().toISOString(),
  }
  try {
    const { idbophan, updatedAt, ...own } = record
    await store(COL.to, point?.id ?? pointId, own, { idbophan, updatedAt }, point)
  } catch (error) {
    return refuse(`Lỗi lưu điểm tiếp nhận: ${reasonOf(error)}`)
  }
  const known = receptionPointOf(pointId)
  // The listed point is changed in place, so the closed dialog and the lists show the same record
  // without another read.
  if (known) Object.assign(known, record)
  else TOS.push({ id: pointId, idphongban, ...record })
  unitsChanged()
}

publish({ openDoiForm, openToForm, _genToCode: nextPointCode })
