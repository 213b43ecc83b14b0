// The operator's data, the rules of the sales channels, and how containers and warehouse go together.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { busyButton } from '#components/busy-button'
import { askBeforeLeaving } from '#utils/page/leaving'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { markField } from '#components/fields/field-marks'
import { redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import { EudrAccess } from '#eudr/access'
import { EudrChannels } from '#eudr/channels'
import { EudrSettings } from '#eudr/settings'
import { type ChannelKey, type ChannelProfile, type EudrOperator, OPERATOR_FIELDS } from '#records/channels'
import { faultOf } from '#utils/documents/declared'
import { modules } from '#utils/modules'

type TextField = Exclude<keyof EudrOperator, 'ddsStampOnExport'>

const fields: [name: TextField, id: string, label: string][] = [
  ['operatorName', 'setOperatorName', 'Tên đơn vị đưa hàng ra thị trường'],
  ['eori', 'setEori', 'Mã EORI'],
  ['address', 'setAddress', 'Địa chỉ'],
  ['country', 'setCountry', 'Nước sản xuất'],
  ['hsCode', 'setHsCode', 'Mã HS'],
  ['certificate', 'setCertificate', 'Chứng chỉ'],
  ['cutoffYear', 'setCutoffYear', 'Năm mốc không phá rừng'],
]

type Flag = 'requireEori' | 'blockNonCompliant' | 'requireDDS' | 'publicTraceGeo'
const flags: [Flag, label: string, about: string][] = [
  ['requireEori', 'Bắt buộc mã EORI của khách', 'Cảnh báo khi lưu hợp đồng thiếu EORI'],
  ['blockNonCompliant', 'Chặn container có lô chưa đủ điều kiện', 'Cổng tuân thủ EUDR (Điều 9) khi đóng container'],
  ['requireDDS', 'Bắt buộc lập DDS', 'Hiện tab DDS + đưa hợp đồng vào danh sách lập DDS'],
  [
    'publicTraceGeo',
    'Công bố tọa độ vườn trên trang truy xuất công khai',
    'Tắt = khách quét QR chỉ thấy chuỗi sản xuất, không thấy lô vườn',
  ],
]

/** Ticked and not saved yet, by channel and flag, and for the warehouse. */
const ticked = new Map<string, boolean>()
askBeforeLeaving(() => ticked.size > 0)

const isRead = () => EudrSettings.isRead() && EudrChannels.isRead()
const readOnly = () => !me.writes || !!modules.eudrIsPartner || !isRead()
/** What keeps goods from leaving is not for everybody who finds the page. */
const channelsReadOnly = () => readOnly() || !EudrAccess.isEntrusted()
/** Who the company is, on every statement. */
const operatorReadOnly = () => readOnly() || !EudrAccess.isAdmin()

async function save() {
  if (operatorReadOnly()) return // Enter sends the form, too
  const text = Object.fromEntries(fields.map(([name, id]) => [name, typed(id)])) as Record<TextField, string>
  const year = text.cutoffYear.trim()
  const fault = year ? faultOf(OPERATOR_FIELDS, 'cutoffYear', year) : { text: 'Nhập năm mốc' }
  markField(document.getElementById('setCutoffYear')!, fault)
  if (fault) return
  const stamp = document.getElementById('setDdsStamp') as HTMLInputElement
  await EudrSettings.save({ ...text, ddsStampOnExport: stamp.checked })
}

async function saveChannels() {
  const sent = new Map(ticked)
  await EudrChannels.load() // the profiles are stored whole: what others have ticked meanwhile stays
  const profiles = Object.fromEntries(
    EudrChannels.keys().map((key) => {
      const profile: ChannelProfile = { ...EudrChannels.profile(key) }
      for (const [flag] of flags) profile[flag] = sent.get(`${key} ${flag}`) ?? profile[flag]
      return [key, profile]
    }),
  ) as Record<ChannelKey, ChannelProfile>
  try {
    const containerShipsWarehouse = sent.get('warehouse') ?? EudrChannels.shipsWarehouse()
    await EudrChannels.saveConfig(profiles, { containerShipsWarehouse })
    for (const [name, checked] of sent) if (ticked.get(name) === checked) ticked.delete(name)
    redraw()
    showToast('Đã lưu quy tắc kênh bán hàng!', 'success')
  } catch (error) {
    console.error(error)
    showToast(`Lỗi lưu: ${reasonOf(error)}`, 'error')
  }
}

const tick = (name: string, stored: boolean, label: string, about: string, id?: string) =>
  html`<label class="form-check d-block">
    <input
      class="form-check-input"
      type="checkbox"
      id=${id ?? `cfg ${name}`.replaceAll(' ', '-')}
      .checked=${live(ticked.get(name) ?? stored)}
      ?disabled=${channelsReadOnly()}
      @change=${({ target }: Event) => {
        const { checked } = target as HTMLInputElement
        if (checked === stored) ticked.delete(name)
        else ticked.set(name, checked)
      }}
    />
    <b>${label}</b><br /><span class="text-secondary">${about}</span>
  </label>`

async function control(box: HTMLInputElement) {
  try {
    await EudrAccess.setControlled(box.checked)
    showToast(box.checked ? 'Đã bật kiểm soát quyền' : 'Đã tắt kiểm soát quyền', 'success')
  } catch (error) {
    showToast(`Lỗi lưu: ${reasonOf(error)}`, 'error')
    redraw()
  }
}

const accessCard = () =>
  html`<div class="card">
    <div class="card-header">🔐 Kiểm soát quyền</div>
    <div class="card-body">
      <label class="form-check d-block">
        <input
          class="form-check-input"
          type="checkbox"
          id="cfgAccess"
          .checked=${live(!!EudrAccess.isControlled())}
          ?disabled=${readOnly() || EudrAccess.isControlled() === undefined}
          @change=${({ target }: Event) => control(target as HTMLInputElement)}
        />
        <b>Áp dụng phân quyền truy xuất nguồn gốc</b><br /><span class="text-secondary"
          >Bật = nhân viên chỉ làm được việc mà vai trò của mình cho phép, tại nhà máy được giao. Tắt = mọi nhân viên
          làm được việc hằng ngày; ký duyệt và tờ khai đã nộp, hồ sơ của đối tác, quy tắc kênh vẫn chỉ dành cho người
          được giao quyền.</span
        >
      </label>
    </div>
  </div>`

function channel(key: ChannelKey) {
  const profile = EudrChannels.profile(key)
  return html`<div class="card">
    <div class="card-header" style="color:${profile.color}">${profile.icon} ${profile.label}</div>
    <div class="card-body d-grid gap-2">
      <span class="text-secondary">Tiền tố mã chứng từ: <b>${profile.prefix}</b> · khóa nội bộ: ${key}</span>
      ${flags.map(([flag, label, about]) => tick(`${key} ${flag}`, profile[flag], label, about))}
    </div>
  </div>`
}

export async function open() {
  await Promise.all([EudrSettings.init(), EudrChannels.load()])
  if (!isRead()) throw new Error('Chưa đọc được cài đặt.')
}

export function view() {
  const settings = EudrSettings.get()
  return html`<div class="row g-3">
    <section class="col-lg-6">
      <div class="card">
        <h2 class="card-header h6 m-0">🏢 Đơn vị vận hành</h2>
        <form
          class="card-body d-grid gap-2"
          @submit=${(event: Event) => {
            event.preventDefault()
            void save()
          }}
        >
          ${fields.map(
            ([name, id, label]) =>
              html`<div>
                <label class="form-label" for=${id}>${label}</label>
                <input
                  class="form-control"
                  id=${id}
                  inputmode=${name === 'cutoffYear' ? 'numeric' : 'text'}
                  autocomplete="off"
                  ?readonly=${operatorReadOnly()}
                  .value=${unlessTyped(settings[name])}
                />
              </div>`,
          )}
          <label class="form-check">
            <input
              class="form-check-input"
              type="checkbox"
              id="setDdsStamp"
              ?disabled=${operatorReadOnly()}
              .checked=${unlessTyped(settings.ddsStampOnExport)}
            />
            PDF tờ khai DDS có sẵn chữ ký và con dấu
          </label>
          ${
            operatorReadOnly()
              ? html`<p class="form-text m-0">
                  ${isRead() ? 'Chỉ quản trị viên sửa được phần này.' : 'Chưa đọc được cài đặt đang dùng.'}
                </p>`
              : html`<div>${busyButton('💾 Lưu cài đặt', save)}</div>`
          }
        </form>
      </div>
    </section>
    <section class="col-lg-6 d-grid gap-3 align-content-start" id="channelCfgBox">
      ${EudrChannels.keys().map(channel)}
      <div class="card">
        <div class="card-header">🔗 Liên thông app Sản xuất</div>
        <div class="card-body">
          ${tick(
            'warehouse',
            EudrChannels.shipsWarehouse(),
            'Đóng container = xuất kho',
            'Container ghi thẳng số đã xuất vào lô thành phẩm (eudrFinishedLots) để bảng tồn kho của nhà máy đúng ngay. Sửa/xóa container sẽ tự trả hàng về tồn. Tắt = trở lại hai sổ riêng, có nguy cơ xuất trùng.',
            'cfgShipsWarehouse',
          )}
        </div>
      </div>
      ${
        channelsReadOnly()
          ? readOnly()
            ? ''
            : html`<p class="text-secondary">
                Quy tắc kênh do quản trị viên hoặc người được giao quyền truy xuất sửa: cần đổi thì nhờ họ.
              </p>`
          : html`<div>${busyButton('💾 Lưu quy tắc kênh', saveChannels)}</div>`
      }
      ${me.isAdmin || !me.writes ? accessCard() : ''}
    </section>
  </div>`
}
