// One's own account, and for administrators everybody who works on the footprint. Accounts are those of the whole suite:
// here they get a role in this application, which can be closed and taken away.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { SHORTEST_PASSWORD } from '#nhansu/constants'
import { carbonApi } from '#nortanegreen/api/api'
import type { CarbonAccount, SignInState } from '#nortanegreen/api/contract'
import { type CarbonRole, RIGHT_LABELS, ROLE_LABELS, RIGHTS_OF } from '#nortanegreen/rights'
import { forms, type FormField } from '#nortanegreen/ui/form-kit'
import { type Tone, parts } from '#nortanegreen/ui/parts'
import { addToModule, type Screen, type ScreenContext } from '#nortanegreen/ui/screen'
import { signIn } from '#nortanegreen/ui/sign-in'
import { tools } from '#nortanegreen/ui/tools'

/**
 * Keyed by CarbonRole, so a new role fails to compile until it has a text here. The role field of
 * the form joins each text to its label.
 */
const MO_TA_VAI_TRO: Record<CarbonRole, string> = {
  QUAN_TRI: 'Toàn quyền, gồm quản lý tài khoản và doanh nghiệp',
  NHAP_LIEU: 'Sửa dữ liệu, tính toán và xuất hồ sơ',
  XEM: 'Chỉ xem kết quả và xuất hồ sơ',
}
const TONES: Record<CarbonRole, Tone> = { QUAN_TRI: 'tin', NHAP_LIEU: 'dat', XEM: 'mo' }
/**
 * A role that comes from the data without a label or tone still gets a badge: its raw code in the
 * tone 'dat'.
 */
const nhanVaiTro = (role: CarbonRole) => parts.nhan(ROLE_LABELS[role] ?? role, TONES[role] ?? 'dat')

/** Only the suite's administrators set the password of somebody else. */
const truongMatKhau: FormField[] = [
  {
    ma: 'mat_khau',
    nhan: 'Mật khẩu mới (để trống nếu giữ nguyên)',
    isPassword: true,
    goiY: 'Đổi mật khẩu đăng nhập của người này ở mọi ứng dụng',
    // A string is the message to show and false means the value is accepted. Length is told first,
    // then a second entry left blank. Two filled entries that differ are left to the check of
    // mat_khau2, so the two checks together cover every way the pair can disagree.
    kiemTra: (value, { mat_khau2 }) =>
      String(value).length < SHORTEST_PASSWORD
        ? `Ít nhất ${SHORTEST_PASSWORD} ký tự`
        : !mat_khau2 && 'Hai lần nhập không khớp',
  },
  {
    ma: 'mat_khau2',
    nhan: 'Nhập lại mật khẩu',
    isPassword: true,
    kiemTra: (value, { mat_khau }) => value !== mat_khau && 'Hai lần nhập không khớp',
  },
]

/**
 * With null as id it adds an account, otherwise it edits the one found in ctx.users, so the list
 * must have been loaded by nap. An id that is not in the list ends here without a form. The record
 * also decides the fields: the login name is asked only when adding, the state only when editing,
 * and the password fields come only if the session has duoc_tao_quan_tri.
 */
export async function moFormNguoiDung(ctx: ScreenContext, id: string | null) {
  const record = ctx.users?.find((one) => one.id === id)
  if (id !== null && !record) return
  const saved = await forms.moForm({
    tieuDe: record ? 'Sửa tài khoản' : 'Thêm tài khoản',
    phu: record?.ten_dang_nhap,
    rong: true,
    than: record
      ? html`<p>
          <b>${record.ten_hien_thi}</b>${[record.chuc_danh, record.email].filter(Boolean).map((part) => ` · ${part}`)}
          <span class="form-text d-block">Họ tên, chức danh và email sửa ở ứng dụng Nhân sự.</span>
        </p>`
      : nothing,
    truong: [
      ...(record
        ? []
        : [
            {
              ma: 'ten_dang_nhap',
              nhan: 'Tên đăng nhập',
              batBuoc: true,
              rongHet: true,
              goiY: 'Tên mà người này đang dùng để đăng nhập bộ ứng dụng',
            },
          ]),
      {
        ma: 'vai_tro',
        nhan: 'Vai trò',
        kieu: 'select',
        batBuoc: true,
        rongHet: true,
        giaTri: record?.vai_tro ?? 'NHAP_LIEU',
        chon: (Object.keys(RIGHTS_OF) as CarbonRole[]).map((role) => ({
          gt: role,
          nhan: `${ROLE_LABELS[role]} – ${MO_TA_VAI_TRO[role]}`,
        })),
      },
      ...(ctx.phien?.duoc_tao_quan_tri ? truongMatKhau : []),
      ...(record
        ? [
            {
              ma: 'kich_hoat',
              nhan: 'Trạng thái',
              kieu: 'select' as const,
              rongHet: true,
              giaTri: record.kich_hoat ? '1' : '0',
              chon: [
                { gt: '1', nhan: 'Hoạt động' },
                { gt: '0', nhan: 'Khóa – không đăng nhập được' },
              ],
            },
          ]
        : []),
    ],
    // An edit sends only what differs from the record. If the role stays XEM and the state goes
    // from '1' to '0', the call carries just { kich_hoat: false }. Spreading the false of an unmet
    // condition adds no key, and an empty password leaves out mat_khau altogether, which is how
    // "leave blank to keep" works.
    luu({ ten_dang_nhap, vai_tro, mat_khau, kich_hoat }) {
      const password = mat_khau ? { mat_khau: String(mat_khau) } : {}
      const role = vai_tro as CarbonRole
      if (!record) return carbonApi.nguoiDung.them({ ten_dang_nhap: String(ten_dang_nhap), vai_tro: role, ...password })
      // The select holds text, so it is turned into a boolean before the comparison. Compared as
      // '1' with true it would count as changed on every save.
      const active = kich_hoat === '1'
      return carbonApi.nguoiDung.sua(record.id, {
        ...password,
        ...(role !== record.vai_tro && { vai_tro: role }),
        ...(active !== record.kich_hoat && { kich_hoat: active }),
      })
    },
  })
  // A form closed without saving leaves the screen as it is, with no new request.
  if (saved) await ctx.veLai()
}

/**
 * The record is looked up first because the question names the login and the person. An id that is
 * no longer in ctx.users ends quietly, before anything is asked.
 */
export async function xoaNguoiDung(ctx: ScreenContext, id: string) {
  const record = ctx.users?.find((one) => one.id === id)
  if (!record) return
  const sure = await forms.xacNhan(
    'Xóa tài khoản',
    `Xóa tài khoản ${record.ten_dang_nhap} (${record.ten_hien_thi})? Các mục nhật ký do tài khoản này tạo vẫn được giữ nguyên để không mất vết truy xuất.`,
    { nhanDongY: 'Xóa tài khoản', nguyHiem: true },
  )
  if (!sure) return
  // Only the deletion stands inside the try. A redraw that fails afterwards must not be reported
  // as a deletion that failed.
  try {
    await carbonApi.nguoiDung.xoa(id)
  } catch (error) {
    showToast(`Không xóa được: ${reasonOf(error)}`, 'error')
    // Nothing was deleted, so the list on the screen still holds and is not loaded again.
    return
  }
  await ctx.veLai()
}

/**
 * Draws the screen again only when the dialog reports a change, so cancelling costs nothing.
 */
async function doiMatKhau(ctx: ScreenContext) {
  if (await signIn.moDoiMatKhau()) await ctx.veLai()
}

/**
 * Shows the session as nap stored it. A session without nguoi_dung gets a single line in place of
 * the facts, since there is no account to describe. The rights are taken from quyen of the session
 * and not worked out from the role, so the page shows what the session really grants.
 */
export function thongTinToi({ nguoi_dung: me, quyen }: SignInState, ctx: ScreenContext) {
  if (!me)
    return html`<span class="text-secondary">Đang chạy ở chế độ không đăng nhập; nhật ký ghi tên <b>app</b>.</span>`
  return html`<dl class="k-facts mb-3">
      <dt>Tên đăng nhập</dt>
      <dd class="font-monospace">${me.ten_dang_nhap}</dd>
      <dt>Họ tên</dt>
      <dd>${me.ten_hien_thi}</dd>
      <dt>Chức danh</dt>
      <dd>${me.chuc_danh || '—'}</dd>
      <dt>Vai trò</dt>
      <dd>${nhanVaiTro(me.vai_tro)}</dd>
      <dt>Quyền</dt>
      <dd>${quyen.map((right) => html`${parts.nhan(RIGHT_LABELS[right], 'mo')} `)}</dd>
      <dt>Đăng nhập cuối</dt>
      <dd>${tools.ngay(me.dang_nhap_cuoi) || '—'}</dd>
    </dl>
    ${button('Đổi mật khẩu', () => void doiMatKhau(ctx), { id: 'doi-mk' })}`
}

/** The web names its first administrator before any screen opens. */
const chuaBat = (ctx: ScreenContext, session: SignInState) =>
  html`${parts.ghiChu(
    html`Cơ sở dữ liệu này chưa bật quản lý tài khoản. Mọi thao tác ghi đang được nhật ký với tên chung <b>app</b>.`,
  )}
  ${parts.the(
    'Bật quản lý tài khoản',
    html`<p>
        Hồ sơ thẩm tra ISO 14067 cần trả lời được “ai đổi số nào, lúc nào”. Tạo tài khoản quản trị đầu tiên để mọi thay
        đổi từ đây về sau được ghi kèm tên người thực hiện.
      </p>
      <p class="text-secondary">Nhật ký cũ vẫn giữ nguyên, không bị viết lại.</p>
      ${button('Tạo tài khoản quản trị', () => void signIn.taoQuanTriDauTien(session, () => ctx.napLaiPhien()), {
        look: 'btn btn-primary',
        id: 'tao-quan-tri',
      })}`,
  )}`

/**
 * Takes me apart from the list to mark one's own row and to give the reason why it can't be
 * deleted; for other rows that reason is an empty string. Since me may be null, its id is read
 * with ?. and then no row counts as one's own.
 */
function danhSach(ctx: ScreenContext, me: CarbonAccount | null) {
  const all = ctx.users ?? []
  // Locked administrators are left out, so the heading counts those who can act: with three
  // administrators of whom one is locked it says 2.
  const administrators = all.filter((one) => one.vai_tro === 'QUAN_TRI' && one.kich_hoat)
  return html`${parts.ghiChu(
    html`<b>Quản trị</b> có toàn quyền kể cả quản lý tài khoản. <b>Nhập liệu</b> sửa dữ liệu và tính toán nhưng không
      đụng tới tài khoản hay doanh nghiệp. <b>Chỉ xem</b> xem kết quả và xuất hồ sơ. Phân quyền được kiểm ở tiến trình
      chính, không chỉ ẩn nút trên giao diện.`,
  )}
  ${parts.the(
    'Danh sách tài khoản',
    parts.bang(
      [
        {
          nhan: 'Tên đăng nhập',
          lay: (one) =>
            html`<span class="font-monospace">${one.ten_dang_nhap}</span>
              ${one.id === me?.id ? parts.nhan('bạn', 'dat') : nothing}`,
        },
        { nhan: 'Họ tên', lay: (one) => html`<b>${one.ten_hien_thi}</b>` },
        {
          nhan: 'Chức danh',
          lay: ({ chuc_danh: title }) =>
            title
              ? html`<small class="d-block text-truncate" style="max-width:14rem" title=${title}>${title}</small>`
              : '—',
        },
        { nhan: 'Vai trò', lay: (one) => nhanVaiTro(one.vai_tro) },
        {
          nhan: 'Trạng thái',
          lay: (one) => (one.kich_hoat ? parts.nhan('Hoạt động', 'dat') : parts.nhan('Đã khóa', 'loi')),
        },
        { nhan: 'Đăng nhập cuối', lay: (one) => html`<small>${tools.ngay(one.dang_nhap_cuoi) || '—'}</small>` },
        parts.editColumn(ctx, moFormNguoiDung, xoaNguoiDung, (id) =>
          id === me?.id ? 'Không thể xóa tài khoản đang dùng' : '',
        ),
      ],
      all,
      { cuon: false },
    ),
    {
      phu: `${all.length} tài khoản · ${administrators.length} quản trị`,
      khit: true,
      hanhDong: button('Thêm tài khoản', () => void moFormNguoiDung(ctx, null), {
        look: 'btn btn-sm btn-primary',
        id: 'them-nd',
      }),
    },
  )}`
}

export const taiKhoan: Screen = {
  // The two requests can't run side by side, because the session decides whether the second may be
  // made at all.
  async nap(ctx) {
    const session = await carbonApi.phien.trangThai()
    // Whoever lacks the right quan_tri gets an empty list without a request. That also keeps
    // moFormNguoiDung and xoaNguoiDung from finding a record.
    const users = session.co_tai_khoan && session.quyen.includes('quan_tri') ? await carbonApi.nguoiDung.danhSach() : []
    // Both values are stored together after the last request, so a failure in either leaves ctx
    // with the earlier pair and not with a new session beside an old list.
    Object.assign(ctx, { phien: session, users })
  },
  // Relies on nap having filled ctx.phien, hence the exclamation mark. There are three outcomes:
  // no accounts yet gives the invitation to create the first one, an administrator gets the own
  // account and the list, and everybody else the own account with a note.
  ve(ctx) {
    const session = ctx.phien!
    if (!session.co_tai_khoan) return chuaBat(ctx, session)
    return html`${parts.the('Tài khoản của tôi', thongTinToi(session, ctx))}
    ${
      session.quyen.includes('quan_tri')
        ? danhSach(ctx, session.nguoi_dung)
        : parts.ghiChu('Chỉ tài khoản quản trị mới xem và sửa được danh sách người dùng.')
    }`
  },
}

addToModule('MH_HS', { taiKhoan, NHAN_VAI_TRO: ROLE_LABELS })
