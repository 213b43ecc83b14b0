// A worker goes to another reception point of the team: the panels stay behind, vacant ones there can be taken over.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { logError } from '#components/page/at-work'
import { busyButton } from '#components/busy-button'
import { ask, openDialog, showAlert, type Dialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { handOverFault } from './core/hand-over-day'
import { table } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { SanluongAssign } from './assign'
import { panelsAlreadyAt, panelsLeftBy } from './worker-moves'
import { loadMaster, loadPc, readNow } from '#sanluong/catalogs'
import { toName, workerOf } from '#sanluong/core/names'
import { panelKindOf, isVacant, panelKindNames, sessionOf } from '#sanluong/panels/core/panel-code'
import { refill, TOS, unreadCatalogs, WORKERS, type WithId } from '#sanluong/page'
import { mayManageTeam } from '#sanluong/rights'
import type { Worker } from '#records/workers'
import { showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { pointLabel } from '#utils/map/reception-points'
import { byText } from '#utils/text'
import { currentPanels } from './vacant-panels'
import { refreshAssignNote } from './panel-ledger'

type CurrentPanel = ReturnType<typeof currentPanels>[number]

/**
 * The state of one open dialog: the fields change it, each drawing reads it, and saving sends what
 * it holds then. `held` stays as it was on opening, while `sources`, `free` and `pairs` belong to
 * the chosen point and change with it.
 */
interface Transfer {
  worker: WithId<Worker>
  team: string
  /** Reception point that the worker leaves, and the new one. */
  from: string
  /**
   * '' until a point is chosen; saving is blocked as long.
   */
  to: string
  day: string
  /** Panels that the worker holds, and those that he leaves behind: the others are at the new point already. */
  held: CurrentPanel[]
  sources: CurrentPanel[]
  /** Vacant panels at the new point. */
  free: CurrentPanel[]
  /** Source → the panel taken instead, by document. */
  pairs: Map<string, string>
  /** The worker's own panels that earlier transfers emptied, with the day since when; does he take those at the new point back? */
  left: ReadonlyMap<string, string>
  /**
   * Ticked from the start; it has an effect only where panels of his own are found vacant at the
   * new point.
   */
  back: boolean
}

/** Who was moved by mistake returns to his panels, if nobody has got them since. */
const ownAgain = ({ back, free, left, pairs }: Transfer) =>
  back ? free.filter((panel) => isLeft(panel, left) && ![...pairs.values()].includes(panel.id)) : []
/**
 * The day must agree as well: a panel that somebody else got and gave up on a later day has
 * another `freedAt` and is no longer his. Without the first test, two missing days would count as
 * equal.
 */
const isLeft = (panel: CurrentPanel, left: Transfer['left']) =>
  !!panel.freedAt && left.get(panel.idvc_phancao) === panel.freedAt

/** Sorted: what was changed last stands at the end of the catalog, and sessions would be paired crosswise. */
const panelsWhere = (isMeant: (panel: CurrentPanel) => boolean) =>
  currentPanels()
    .filter(isMeant)
    .sort(byText(({ idvc_phancao }) => idvc_phancao))

/** The vacant panels of a reception point. */
const _xferTrongDest = (point: string) => panelsWhere((panel) => panel.idbophan === point && isVacant(panel))

/**
 * Reads the catalogs anew, then checks worker, rights and ledger in turn; each failure ends in a
 * message and no dialog is opened.
 */
export async function openXfer(code: string) {
  // A panel that the page does not know of would stay with a worker who has left the point.
  await readNow(loadPc, loadMaster)
  if (unreadCatalogs.has('phancao') || unreadCatalogs.has('workers'))
    return showAlert('Chưa tải được danh mục phần cạo và công nhân. Kiểm tra mạng rồi thử lại.')
  const worker = workerOf(code)
  if (!worker) return showAlert('Không tìm thấy công nhân')
  // A worker without a team or point gets '', and his old point is then shown as unknown.
  const { idphongban: team = '', idbophan: from = '' } = worker
  if (!mayManageTeam(team))
    return showAlert('Bạn không có quyền chuyển điểm tiếp nhận cho đội này. Liên hệ admin để được gán đội.')
  const held = panelsWhere((panel) => panel.idnhanvien === code)
  // A failed read becomes undefined, to tell it from an empty ledger: the latter is fine and only
  // means that he has nothing to take back.
  const left = await panelsLeftBy(code).catch(() => undefined)
  if (!left) return showAlert('Chưa tải được sổ phân công. Kiểm tra mạng rồi thử lại.')
  // `held` and `sources` may share one array, because choosing a point puts a new array in
  // `sources` and never changes the old one.
  const move: Transfer = {
    worker,
    team,
    from,
    to: '',
    day: today(),
    held,
    sources: held,
    free: [],
    pairs: new Map(),
    left,
    back: true,
  }
  // Only points of the same team, without the one he is at. `filter` copies, so the sort does not
  // reorder TOS.
  const points = TOS.filter((point) => point.idphongban === team && point.idbophan !== from)
    .sort(byText(({ ten_to }) => ten_to))
    .map((point) => ({ value: point.idbophan, label: pointLabel(point.ten_to) || point.idbophan }))
  openDialog({
    id: 'xferOv',
    title: '🔄 Chuyển điểm tiếp nhận',
    size: 'lg',
    // Choosing a point rebuilds `free` and `sources` and drops all pairs, as these name panels of
    // the point chosen before. Day and tick stay. If he holds A at the old point and B at the new
    // one already, only A remains a source.
    body: () =>
      html`<dl class="k-facts mb-3">
          <dt>Công nhân</dt>
          <dd id="xferWkName">${worker.ten_nhanvien} (${code})</dd>
          <dt>Từ</dt>
          <dd id="xferTuTo">${toName(from) || '(chưa rõ)'}</dd>
        </dl>
        <div class="row g-3">
          ${selectField(
            'xferDenTo',
            'Điểm tiếp nhận đến',
            choices(points, move.to, '— Chọn điểm tiếp nhận đến —'),
            (value) => {
              move.to = value
              move.free = move.to ? _xferTrongDest(move.to) : []
              const kept = panelsAlreadyAt(held, move.to)
              move.sources = held.filter(({ idvc_phancao }) => !kept.has(idvc_phancao))
              move.pairs.clear()
            },
            { look: 'col-md-8', required: true },
          )}
          <div class="col-md-4">
            <label class="form-label" for="xferDate">Ngày hiệu lực</label>
            ${dateField({ id: 'xferDate', value: move.day, judge: (day) => handOverFault(day), change: (day) => (move.day = day) })}
          </div>
        </div>
        ${hint(move)} ${returning(move)} ${panels(move)} ${summary(move)}`,
    // Saving checks the same conditions again, so the disabled button is not the only guard.
    buttons: (dialog) =>
      busyButton('💾 Lưu chuyển', () => saveXfer(move, dialog), {
        id: 'xferSaveBtn',
        disabled: !move.to || hasDouble(move),
      }),
    cancel: 'Hủy',
  })
}

/**
 * Fewer different targets than pairs means that one is taken twice: A → X and B → X give 1 < 2.
 */
const hasDouble = ({ pairs }: Transfer) => new Set(pairs.values()).size < pairs.size

/**
 * Three cases: all his panels are at the new point already, nothing is vacant there, or the vacant
 * ones are counted by kind.
 */
function hint({ to, free, held, sources }: Transfer) {
  const kept = held.length - sources.length
  // With nothing kept this is the number 0, which lit would print; hence the `|| nothing` further
  // down.
  const remain = kept && html`${kept} phần cạo đã thuộc điểm tiếp nhận đến: vẫn do người này cạo. `
  if (kept && !sources.length) return html`<p class="mt-3" id="xferHint">${remain}</p>`
  const count = (kind: string) => free.filter((panel) => panelKindOf(panel) === kind).length
  const [main, second] = [count('chinh'), count('phu')]
  // Looks at main and second panels only: vacant ones of another kind do not hold the warning
  // back.
  if (to && !main && !second)
    return html`<div class="alert alert-warning mt-3" id="xferHint">
      ⚠ Điểm tiếp nhận đến <b>chưa có vạt trống</b> nào (mọi vạt đã có người). Đúng quy trình: cần 1 người ở điểm tiếp
      nhận đến <b>nghỉ / chuyển đi</b> trước để tạo vạt trống, rồi mới chuyển người vào nhận. Nếu lưu bây giờ, công nhân
      sẽ sang điểm tiếp nhận mới mà <b>chưa cạo vạt nào</b>.
    </div>`
  return html`<p class="mt-3" id="xferHint">
    ${remain || nothing}${
      to
        ? `Điểm tiếp nhận đến có ${main} phần CHÍNH trống · ${second} phần PHỤ trống. Mỗi phần cạo gốc: chọn 1 phần trống CÙNG LOẠI, hoặc để "trả về trống".`
        : 'Chọn điểm tiếp nhận đến để ghép phần cạo.'
    }
  </p>`
}

/**
 * Asks as if the box were ticked. With the real value the list would be empty once it is unticked,
 * and the box would vanish with no way to tick it again.
 */
function returning(move: Transfer) {
  const own = ownAgain({ ...move, back: true })
  if (!own.length) return nothing
  return html`<label class="form-check mb-3">
    <input
      class="form-check-input"
      type="checkbox"
      id="xferBack"
      .checked=${move.back}
      @change=${({ target }: Event) => {
        move.back = (target as HTMLInputElement).checked
        redraw()
      }}
    />
    <span class="form-check-label">
      Nhận lại ${own.length} phần cạo cũ của mình còn trống: ${own.map(({ idvc_phancao }) => idvc_phancao).join(', ')}
    </span>
  </label>`
}

/**
 * Lists only the panels that he really leaves, keyed by document, so that each select stays with
 * its own panel when the rows change.
 */
const panels = (move: Transfer) =>
  table({
    columns: [
      { label: 'Mã phần cạo', show: ({ idvc_phancao }) => html`<b>${idvc_phancao}</b>` },
      { label: 'Lô', phone: 'none', show: ({ idvc_danhmuc_lo }) => idvc_danhmuc_lo },
      { label: 'Phiên', phone: 'none', show: sessionOf },
      { label: 'Loại', phone: 'first', show: (panel) => panelKindNames[panelKindOf(panel)] },
      {
        label: 'Nhận ở điểm tiếp nhận đến',
        show: (panel, place) =>
          move.to
            ? destination(move, panel, place)
            : html`<span class="text-secondary">chọn điểm tiếp nhận đến trước</span>`,
      },
    ],
    rows: move.sources,
    key: ({ id }) => id,
    none: html`<p class="text-secondary" id="xferRows">
      Công nhân này hiện không giữ phần cạo nào ở điểm khác — chỉ đổi điểm tiếp nhận.
    </p>`,
    bodyId: 'xferRows',
  })

/**
 * Offers vacant panels of the same kind, also those already picked in another row; such a double
 * is reported by the summary and blocks saving. Picking one of his own former panels here takes it
 * out of those that come back by themselves.
 */
function destination({ free, pairs }: Transfer, source: CurrentPanel, place: number) {
  const same = free.filter((panel) => panelKindOf(panel) === panelKindOf(source))
  const label = (panel: CurrentPanel) =>
    `${panel.idvc_phancao} — lô ${panel.idvc_danhmuc_lo ?? ''}, phiên ${sessionOf(panel)}`
  // The empty choice deletes the pair instead of storing '', so the size of the map is the number
  // of panels really taken.
  return html`<select
    class="form-select form-select-sm xferDest"
    data-i=${place}
    aria-label="Phần cạo nhận thay cho ${source.idvc_phancao}"
    @change=${({ target }: Event) => {
      const { value } = target as HTMLSelectElement
      if (value) pairs.set(source.id, value)
      else pairs.delete(source.id)
      redraw()
    }}
  >
    ${choices(
      same.map((panel) => ({ value: panel.id, label: label(panel) })),
      pairs.get(source.id) ?? '',
      '— trả về trống —',
    )}
  </select>`
}

/**
 * His own returned panels replace no source: with 3 sources, 1 pair and 2 of his own back, it
 * frees 3, takes 3 and leaves 2 vacant.
 */
function summary(move: Transfer) {
  const [sources, taken, back] = [move.sources.length, move.pairs.size, ownAgain(move).length]
  const double = hasDouble(move)
  const text = !move.to
    ? 'Chọn điểm tiếp nhận đến.'
    : double
      ? 'Một phần cạo đến bị chọn trùng cho 2 dòng.'
      : `Giải phóng ${sources} phần cạo gốc · nhận ${taken + back} ở điểm tiếp nhận đến · ${sources - taken} trả về trống.`
  return html`<p class=${double ? 'text-danger fw-bold mt-2 mb-0' : 'mt-2 mb-0'} id="xferSummary" role="status">
    ${text}
  </p>`
}

/**
 * The source stays '' for his own panels that come back, since they are not exchanged for any of
 * those he leaves.
 */
const pairOf = (taken: CurrentPanel, srcPhanCaoId = '') => ({
  srcPhanCaoId,
  destPhanCaoId: taken.idvc_phancao,
  destPhien: sessionOf(taken),
  destDocId: taken.id,
  destLoId: taken.idvc_danhmuc_lo ?? '',
})

/**
 * Checks, asks, writes, and only then changes the page. If the question is declined nothing is
 * written and the dialog stays open.
 */
async function saveXfer(move: Transfer, dialog: Dialog) {
  const { worker, team, from, to, sources, free, pairs } = move
  // Worked out once, before the question, so that the number confirmed and the panels sent come
  // from the same list.
  const own = ownAgain(move)
  if (!mayManageTeam(team)) return showAlert('Bạn không có quyền chuyển điểm tiếp nhận cho đội này.')
  if (!to) return showAlert('Chọn điểm tiếp nhận đến')
  if (hasDouble(move)) return showAlert('Phần cạo đến bị trùng')
  // An emptied date field counts as today.
  const day = move.day || today()
  const name = worker.ten_nhanvien || worker.idnhanvien
  const text = `Chuyển ${name}: ${toName(from) || '(chưa rõ)'} → ${toName(to)} (ngày ${showDay(day)}).\n\nGiải phóng ${sources.length} phần cạo gốc về trống · nhận ${pairs.size + own.length} phần cạo ở điểm tiếp nhận đến.\n\nTiếp tục?`
  if (!(await ask({ title: 'Chuyển điểm tiếp nhận', text, yes: 'Chuyển công nhân' }))) return
  try {
    // `srcs` names every panel he leaves, `pairs` only those he takes, so a source without a pair
    // is freed with nothing in its place. If the call fails, the dialog has not been closed and
    // keeps its choices for another try.
    const { freed, acquired, closedCount } = await SanluongAssign.transferWorkerPaired({
      idnhanvien: worker.idnhanvien,
      tenNhanVien: worker.ten_nhanvien ?? '',
      workerDocId: worker.id,
      doiId: team,
      tuTo: from,
      denTo: to,
      ngayHieuLuc: day,
      by: me.id,
      srcs: sources.map((panel) => ({ phanCaoId: panel.idvc_phancao, phien: sessionOf(panel), docId: panel.id })),
      pairs: [
        ...sources.flatMap((source) => {
          // A source set to be returned has no pair, finds nothing here, and the empty array drops
          // out in `flatMap`.
          const taken = free.find(({ id }) => id === pairs.get(source.id))
          return taken ? pairOf(taken, source.idvc_phancao) : []
        }),
        ...own.map((panel) => pairOf(panel)),
      ],
    })
    // Only the panels are read again below, so the worker's record in memory is given its new
    // point here, after the write has succeeded.
    worker.idbophan = to
    refill(WORKERS, WORKERS)
    dialog.close()
    await loadPc()
    // Not waited for: the message of success does not depend on the note.
    void refreshAssignNote()
    showToast(
      `Đã chuyển điểm tiếp nhận. Giải phóng ${freed} phần cạo, nhận ${acquired}, đóng ${closedCount} phân công cũ.`,
      'success',
    )
  } catch (error) {
    logError(error)
    await showAlert(`Lỗi chuyển: ${reasonOf(error)}`)
  }
}

publish({ openXfer })
