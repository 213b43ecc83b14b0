// "Dữ liệu nhân sự" of the workforce mode: what there is of personnel data, and who may see it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { reasonOf } from '#utils/reason'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { type Tile, tiles } from '#components/tables/tiles'
import { uploadZone } from '#components/fields/upload-zone'
import { COL_HR } from '#records/personnel-files'
import { doiName } from '#sanluong/core/names'
import { WORKERS } from '#sanluong/page'
import { collection, db, getCountFromServer } from '#utils/db'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { mayGrantHr, maySeePersonalData, isInHrScope, hasHrGrant, myHrGrant } from './hr-access'
import { openHrAudit } from './hr-audit'
import { mayImportFiles, importHoso, importOrg, importState } from './hr-import'
import { openHrPerm } from './hr-permissions'

const CLOSED =
  'Hồ sơ nhân sự chứa dữ liệu cá nhân (CCCD, ngân hàng) nên chỉ admin/HR được xem. Liên hệ admin để được cấp quyền.'

/**
 * Undefined until the first count succeeds, and then counters() shows the skeleton. A later count
 * leaves the old tiles in place until the new ones are ready.
 */
let counts: Tile[] | undefined
/**
 * While this holds a text, counters() shows it before any tiles, so each new attempt has to empty
 * it first.
 */
let problem = ''

/**
 * Firestore counts on the server, so the documents themselves are not downloaded.
 */
const count = async (name: keyof typeof COL_HR) => (await getCountFromServer(collection(db, COL_HR[name]))).data().count

/**
 * Without a grant it returns at once and leaves the tiles as they were. Clearing the problem and
 * redrawing first takes the failure message off the screen while a retry runs.
 */
async function loadHrDataCounts() {
  const grant = myHrGrant()
  if (!grant) return
  problem = ''
  redraw()
  const { scope } = grant
  try {
    // One failed count rejects all three, so the tiles never mix new figures with missing ones.
    // For a scope of single units the 0 only fills the third place: no tile shows it.
    const [departments, sections, files] = await Promise.all([
      count('phongban'),
      count('bophan'),
      scope === '*' ? count('nhansu') : 0,
    ])
    // With the whole company in scope the files are counted; otherwise the register's workers
    // within the granted units are. Units without a name drop out of the list, and '—' stands when
    // none is left.
    counts = [
      { label: 'Phòng ban', value: departments },
      { label: 'Bộ phận', value: sections },
      ...(scope === '*'
        ? [{ label: 'Hồ sơ nhân sự', value: files }]
        : [
            { label: 'CN trong phạm vi', value: WORKERS.filter(({ idphongban }) => isInHrScope(idphongban)).length },
            { label: 'Đơn vị được cấp', value: scope.map(doiName).filter(Boolean).join(', ') || '—' },
          ]),
      ...(maySeePersonalData() ? [{ label: 'Có quyền xem PII', value: '🔒' }] : []),
    ]
  } catch (error) {
    problem = `Lỗi đếm: ${reasonOf(error)}`
  }
  redraw()
}

/**
 * The order matters: a missing grant comes before a problem, and a problem before tiles of an
 * earlier count.
 */
function counters() {
  if (!hasHrGrant()) return html`<section class="card">${empty(CLOSED, nothing, '🔒')}</section>`
  if (problem) return failure(problem, '', () => void loadHrDataCounts())
  return counts ? tiles(counts, 'Dữ liệu nhân sự') : skeleton('Đang đếm…')
}

export const view = () =>
  html`${
    mayGrantHr()
      ? html`<div class="k-bar">
          ${button('🔐 Phân quyền HR', openHrPerm, { id: 'hrPermBtn' })}
          ${button('📜 Nhật ký', openHrAudit, { id: 'hrAuditBtn' })}
        </div>`
      : nothing
  }
  ${counters()} ${mayImportFiles() ? tools() : nothing}`

/**
 * Any progress text disables all three zones, so an import must set it back to '' when it ends or
 * fails.
 */
const zone = (id: string, text: string, note: string, pick: (file: File) => unknown) =>
  html`<div class="col-12 col-lg-4">
    ${uploadZone({ id, text, note, accept: '.xlsx,.xls,.csv', disabled: !!importState, pick: ([file]) => pick(file!) })}
  </div>`

const tools = () =>
  html`<section class="card" id="hrImport">
    <div class="card-header">📥 Import từ Excel của phòng nhân sự</div>
    <div class="card-body">
      <div class="row g-3">
        ${zone('hrImpPb', '🏬 Phòng ban', 'Cột Mã, Tên, STT, Đơn vị trực thuộc', (file) => importOrg('phongban', file))}
        ${zone('hrImpBp', '🛡️ Bộ phận', 'Cột Mã, Tên, STT, Phòng ban', (file) => importOrg('bophan', file))}
        ${zone('hrImpHs', '👤 Hồ sơ nhân sự', 'Cần cột Mã NV; chỉ cập nhật những cột có trong file', importHoso)}
      </div>
      <p class="mb-0 mt-2 text-secondary" id="hrLog" role="status">${importState}</p>
    </div>
  </section>`

export const open = loadHrDataCounts
// Changed rights count again too, since the first call does nothing if the grant was not yet read.
onChanged('personnelFiles', loadHrDataCounts)
onChanged('hrAccess', loadHrDataCounts)

publish({ loadHrDataCounts })
