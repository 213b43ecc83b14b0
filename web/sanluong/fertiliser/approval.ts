// The approval of a team's plans: handed in by the team, approved and locked by the administrators, and opened again with a
// reason. Each step rests on the stored state.
import { html, nothing } from 'lit-html'
import { openDialog, showAlert, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { failure, redraw, skeleton } from '#components/screens'
import {
  type ApprovalState,
  FERTILISER_APPROVALS,
  FERTILISER_CONFIG,
  FERTILISER_HISTORY,
  FERTILISER_PLANS,
  type HistoryEntry,
  type LotPlan,
  type TeamApproval,
  type YearConfig,
} from '#records/fertiliser'
import { loadLo, readNow } from '#sanluong/catalogs'
import {
  answered,
  collection,
  db,
  doc,
  getDocFromServer,
  getDocs,
  getDocsFromServer,
  query,
  runTransaction,
  where,
} from '#utils/db'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { showDay, thisMoment } from '#utils/dates'
import { saySame } from '#utils/together/merge'
import { canDoi, dlRow, dtBon, duyetDT, isFertilised, catalogExcess, hasAmount } from './calculations'
import { GARDEN_GROUP_NAMES, TEN, TRANG_THAI } from './constants'
import {
  isWriteBlocked,
  addHistory,
  catalogLots,
  teamIdOf,
  mayWriteTeam,
  SanluongBonPhan,
  screenState,
  stamp,
  approvalStateOf,
  teamName,
  undisturbed,
  programme,
} from './programme'
import { historyTable, showHectares, showKilos, requireReason } from './texts'

// ---- what a team's plan still lacks

const few = (lots: readonly LotPlan[]) =>
  `${lots
    .slice(0, 5)
    .map(({ loCode }) => loCode)
    .join(', ')}${lots.length > 5 ? '…' : ''}`

export function handInFaults(
  team: string,
  plans: readonly LotPlan[] = programme.plans,
  config: YearConfig | null = programme.cfg,
) {
  const own = plans.filter(({ doi }) => doi === team)
  // Approved like this, it would be locked before the first lot is in it.
  if (!own.length) return ['Kế hoạch chưa có lô nào — bấm "+ Thêm lô từ danh mục" trước']
  const found: string[] = []
  const areas = duyetDT(config, plans)[team] ?? {}
  for (const group of ['KD', 'KTCB'] as const) {
    const area = areas[group]
    if (area?.vuot)
      found.push(
        `Vườn ${GARDEN_GROUP_NAMES[group]}: chọn bón ${showHectares(area.chon)} ha > được bón ${showHectares(area.duocBon)} ha`,
      )
  }
  for (const { pp, cty, doi } of canDoi(config, plans, team)) {
    if (!hasAmount(cty)) continue
    for (const [kind, name] of TEN.entries())
      if (cty[kind] !== doi[kind])
        found.push(
          `Phân bổ ${pp.toLowerCase()} ${name}: công ty ${showKilos(cty[kind]!)} kg ≠ đội xếp ${showKilos(doi[kind]!)} kg`,
        )
  }
  const undosed = own.filter((plan) => isFertilised(plan) && !dlRow(config, plan))
  if (undosed.length) found.push(`${undosed.length} lô có cơ cấu nhưng thiếu dòng định lượng (${few(undosed)})`)
  const unsaid = own.filter((plan) => dtBon(plan) > 0 && !plan.pp)
  if (unsaid.length) found.push(`${unsaid.length} lô bón mà chưa chọn PP bón (${few(unsaid)})`)
  const lots = catalogLots()
  const beyond = own.flatMap((plan) => {
    const why = lots.size ? catalogExcess(plan, lots.get(plan.loKey)) : ''
    return why ? `${plan.loCode}: ${why}` : []
  })
  if (beyond.length)
    found.push(...beyond.slice(0, 5), ...(beyond.length > 5 ? [`… và ${beyond.length - 5} lô nữa khác danh mục`] : []))
  return found
}

// ---- steps

const MOVED = 'Kế hoạch đội này vừa được chuyển bước trên máy khác. Bấm ↻ để tải lại.'

/** False: the person was told why nothing was written. */
async function _datTT(
  team: string,
  from: ApprovalState,
  fields: Partial<TeamApproval>,
  hanhDong: string,
  lyDo = '',
  /** The submission that was looked at: what was handed in anew since then is not what the person decided on. */
  handedIn?: string,
): Promise<void> {
  const id = `${programme.nam}__${team}`
  const place = doc(db, FERTILISER_APPROVALS, id)
  const { updatedAt, updatedBy } = stamp()
  let next: Omit<TeamApproval, 'id'> | undefined
  await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data() as TeamApproval | undefined
    const state = stored?.trangThai ?? 'lap'
    if (state !== from || (handedIn !== undefined && stored?.guiAt !== handedIn)) throw new Error(MOVED)
    next = {
      trangThai: state,
      ...stored,
      ...fields,
      nam: programme.nam,
      doi: team,
      idphongban: teamIdOf(team),
      updatedAt,
      updatedBy,
    }
    transaction.set(place, next)
    addHistory(transaction, {
      loai: 'tt',
      hanhDong,
      doi: team,
      lyDo,
      thayDoi: [{ k: 'trangThai', tu: TRANG_THAI[state].label, den: TRANG_THAI[next.trangThai].label }],
    })
  })
  programme.states[team] = { ...next!, id }
  redraw()
}

const telling = (work: Promise<unknown>) =>
  undisturbed(() => work).catch((error: unknown) => showAlert(`Lỗi: ${reasonOf(error)}`))
const now = () => thisMoment().toISOString()
const who = () => {
  const { updatedBy, updatedByName } = stamp()
  return [updatedBy, updatedByName] as const
}

const written = { deXuat: '', lyDoDx: '' }

function guiDuyet(team: string) {
  if (!mayWriteTeam(team)) return
  Object.assign(written, { deXuat: programme.states[team]?.deXuat ?? '', lyDoDx: '' })
  const found = handInFaults(team)
  const field = (name: keyof typeof written, label: string) =>
    html`<label class="form-label d-block"
      >${label}
      <textarea
        class="form-control"
        rows="3"
        .defaultValue=${written[name]}
        @input=${({ target }: Event) => (written[name] = (target as HTMLTextAreaElement).value)}
      ></textarea>
    </label>`
  openDialog({
    title: `📨 Gửi duyệt kế hoạch bón phân ${programme.nam} — đội ${team}`,
    body: () =>
      html`${
        found.length
          ? html`<div class="alert alert-warning">
              Phòng Kỹ thuật chưa duyệt được khi còn các điểm này:
              <ul class="mb-0">
                ${found.map((one) => html`<li>${one}</li>`)}
              </ul>
            </div>`
          : nothing
      }
      ${field('deXuat', 'Đề xuất của đội')} ${field('lyDoDx', 'Lý do')}`,
    save: { label: '📨 Gửi duyệt', busy: 'Đang gửi…', run: () => _guiDuyetOk(team) },
  })
}

async function _guiDuyetOk(team: string) {
  if (isWriteBlocked() || !mayWriteTeam(team)) return false
  const [guiBy, guiByName] = who()
  const lyDoDx = written.lyDoDx.trim()
  const fields = { trangThai: 'cho', deXuat: written.deXuat.trim(), lyDoDx, guiAt: now(), guiBy, guiByName } as const
  await _datTT(team, 'lap', fields, 'Gửi duyệt kế hoạch', lyDoDx)
}

type Shown = Pick<typeof programme, 'plans' | 'cfg'>
/** What the plan of a team says otherwise than the page showed it; '' for nothing. */
export function planChangesSince(team: string, read: Shown, { plans, cfg }: Shown = programme) {
  const own = (all: readonly LotPlan[]) =>
    new Map(all.flatMap((plan) => (plan.doi === team ? [[plan.id, plan] as const] : [])))
  const [before, now] = [own(read.plans), own(plans)]
  const lots = [...new Map([...before, ...now]).values()].filter(
    ({ id }) => !saySame({ ...before.get(id) }, { ...now.get(id) }),
  )
  if (lots.length) return `${lots.length} lô (${few(lots)})`
  const given = (config: YearConfig | null) =>
    JSON.stringify([
      duyetDT(config, plans)[team],
      canDoi(config, plans, team),
      [...now.values()].map((plan) => dlRow(config, plan)),
    ])
  return given(read.cfg) === given(cfg) ? '' : 'định lượng hoặc phân bổ của công ty'
}

async function duyetKH(team: string) {
  if (!me.may('garden.manage') || isWriteBlocked()) return
  // Approved is what is stored, not what this page read in the morning.
  const ofYear = query(collection(db, FERTILISER_PLANS), where('nam', '==', programme.nam))
  let found: string[]
  let submitted: TeamApproval | undefined
  const read = { plans: programme.plans, cfg: programme.cfg }
  try {
    const [plans, config] = await undisturbed(async () => {
      // Before the plans: they are locked from then on.
      const state = await getDocFromServer(doc(db, FERTILISER_APPROVALS, `${programme.nam}__${team}`))
      submitted = state.data() as TeamApproval | undefined
      return Promise.all([
        getDocsFromServer(ofYear),
        getDocFromServer(doc(db, FERTILISER_CONFIG, String(programme.nam))),
        readNow(loadLo), // plans are held against it
      ])
    })
    programme.plans = plans.docs.map((one) => ({ ...one.data(), id: one.id }) as LotPlan)
    for (const plan of programme.plans) plan.loKey ||= lotKeyOf(plan.loCode)
    programme.cfg = config.exists() ? (config.data() as YearConfig) : null
    found = handInFaults(team)
    redraw()
  } catch (error) {
    return showAlert(`Lỗi: ${reasonOf(error)}`)
  }
  if (found.length)
    return showAlert(
      `Kế hoạch đội ${team} còn lỗi, chưa duyệt được:\n\n${found.map((one) => `• ${one}`).join('\n')}\n\nBấm ↩ Trả lại để đội sửa.`,
    )
  const news = planChangesSince(team, read)
  if (news)
    return showAlert(`Kế hoạch đội ${team} vừa thay đổi từ lúc bạn mở: ${news}. Bảng đã có số mới, xem lại rồi duyệt.`)
  const { deXuat, lyDoDx, guiAt: handedIn } = submitted ?? {}
  const question = [
    `Duyệt và KHOÁ kế hoạch bón phân ${programme.nam} của đội ${team}?`,
    ...(deXuat || lyDoDx ? [''] : []),
    ...(deXuat ? [`Đội đề xuất: ${deXuat}`] : []),
    ...(lyDoDx ? [`Lý do: ${lyDoDx}`] : []),
  ]
  if (!(await showConfirm(question.join('\n')))) return
  const [duyetBy, duyetByName] = who()
  const fields = { trangThai: 'duyet', daDuyet: true, duyetAt: now(), duyetBy, duyetByName, ghiChuTT: '' } as const
  await telling(_datTT(team, 'cho', fields, 'Duyệt & khoá kế hoạch', '', handedIn))
}

async function traLai(team: string) {
  const admin = me.may('garden.manage')
  if ((!admin && !mayWriteTeam(team)) || isWriteBlocked()) return
  const reason = await requireReason(
    admin ? `Lý do trả lại kế hoạch đội ${team} (đội sẽ thấy):` : `Rút kế hoạch đội ${team} về để sửa — ghi lý do:`,
  )
  if (!reason) return
  const note = admin ? `Trả lại: ${reason}` : `Đội rút lại: ${reason}`
  const action = admin ? 'Trả lại kế hoạch' : 'Đội rút lại kế hoạch'
  await telling(_datTT(team, 'cho', { trangThai: 'lap', ghiChuTT: note }, action, reason))
}

async function xinDieuChinh(team: string) {
  if (!mayWriteTeam(team) || isWriteBlocked()) return
  const reason = await requireReason(
    `Kế hoạch đội ${team} đã duyệt. Ghi LÝ DO điều chỉnh (vd "đổi lô 32 bằng lô 17, giữ nguyên lượng phân").\nKế hoạch sẽ mở lại để sửa, sửa xong phải gửi duyệt lại:`,
    'Phải ghi lý do điều chỉnh.',
  )
  if (!reason) return
  const fields = { trangThai: 'lap', ghiChuTT: `Đang điều chỉnh: ${reason}` } as const
  await telling(_datTT(team, 'duyet', fields, 'Xin điều chỉnh kế hoạch đã duyệt', reason))
}

// ---- the panel

function milestone(team: string) {
  const { trangThai, duyetAt = '', duyetByName, guiAt = '', guiByName, ghiChuTT } = programme.states[team] ?? {}
  const said = (word: string, at: string, name?: string) => `${word} ${showDay(at)}${name ? ` · ${name}` : ''}`
  if (trangThai === 'duyet') return said('Duyệt', duyetAt, duyetByName)
  if (trangThai === 'cho') return said('Gửi', guiAt, guiByName)
  return ghiChuTT ?? ''
}

function buttons(team: string) {
  const button = (label: string, press: (team: string) => unknown, look = 'btn btn-sm btn-outline-secondary') =>
    html`<button type="button" class=${look} @click=${() => void press(team)}>${label}</button>`
  const state = approvalStateOf(team)
  if (state === 'lap') return mayWriteTeam(team) ? button('📨 Gửi duyệt', guiDuyet) : nothing
  if (state === 'duyet') return mayWriteTeam(team) ? button('✋ Xin điều chỉnh', xinDieuChinh) : nothing
  if (me.may('garden.manage'))
    return html`${button('✅ Duyệt & khoá', duyetKH, 'btn btn-sm btn-primary')} ${button('↩ Trả lại', traLai)}`
  return mayWriteTeam(team) ? button('↩ Rút lại để sửa', traLai) : nothing
}

export const approvalCard = (teams: readonly string[]) =>
  teams.length
    ? html`<details class="card" open>
        <summary class="card-header fw-bold">🔏 Duyệt kế hoạch năm ${programme.nam}</summary>
        <div class="k-scroll">
          <table class="table k-table k-stack k-led mb-0">
            <thead>
              <tr>
                <th>Đội</th>
                <th>Trạng thái</th>
                <th>Mốc / ghi chú</th>
                <th></th>
              </tr>
            </thead>
            <tbody>
              ${teams.map((team) => {
                const { label, look } = TRANG_THAI[approvalStateOf(team)]
                return html`<tr>
                  <td><b>${team}</b> ${teamName(team)}</td>
                  <td class="k-lead"><span class=${look}>${label}</span></td>
                  <td class="k-wrap">${milestone(team)}</td>
                  <td class="text-end text-nowrap">${buttons(team)}</td>
                </tr>`
              })}
            </tbody>
          </table>
        </div>
        <p class="card-body small text-secondary m-0 py-2">
          Đội lập xong bấm 📨 Gửi duyệt → phòng Kỹ thuật ✅ duyệt thì kế hoạch KHOÁ. Muốn sửa sau khi khoá: ✋ Xin điều
          chỉnh (ghi lý do) → sửa → gửi duyệt lại. Mọi thay đổi lưu ở 🕘 Lịch sử.
        </p>
      </details>`
    : nothing

// ---- the history

/** Entries whose field has this value, the newest first. */
async function _taiLs(field: 'nam' | 'loKey', value: number | string): Promise<HistoryEntry[]> {
  const { docs } = answered(await getDocs(query(collection(db, FERTILISER_HISTORY), where(field, '==', value))))
  return docs
    .map((one) => ({ ...one.data(), id: one.id }) as HistoryEntry)
    .sort((a, b) => (a.at < b.at ? 1 : a.at > b.at ? -1 : 0))
}

export function moLichSu() {
  const team = screenState.doi
  let entries: HistoryEntry[] | undefined
  let problem = ''
  const read = async () => {
    problem = ''
    try {
      entries = (await _taiLs('nam', programme.nam)).filter(({ doi }) => !team || doi === team)
    } catch (error) {
      console.warn('[bón phân] lịch sử:', error)
      problem = reasonOf(error)
    }
    redraw()
  }
  openDialog({
    title: `🕘 Lịch sử điều chỉnh kế hoạch bón phân ${programme.nam}${team ? ` — đội ${team}` : ''}`,
    size: 'xl',
    guard: false,
    body: () =>
      problem
        ? failure('Chưa đọc được lịch sử.', problem, () => void read())
        : entries
          ? historyTable(entries)
          : skeleton(),
  })
  void read()
}

Object.assign(SanluongBonPhan, { guiDuyet, _guiDuyetOk, duyetKH, traLai, xinDieuChinh, moLichSu })
