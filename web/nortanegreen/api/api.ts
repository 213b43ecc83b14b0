// The footprint's data interface on the web: rights first, then the store, the engine or the server.
import { type DerivedFactor, type EntryTemplate, PERIOD_FIGURES } from '#records/carbon'
import {
  changedFactors,
  factorsOf,
  lineList,
  moduleList,
  productList,
  stageList,
  tuyChonEngine,
} from '#nortanegreen/engine-input'
import { runEngineInSteps, ENGINE_VERSION } from '#nortanegreen/engine/run'
import '#nortanegreen/modules'
import { napModun } from '#nortanegreen/registry'
import { type CarbonRight, isLocked, LOCKED, quyenCua, REFUSALS } from '#nortanegreen/rights'
import type { taoCauNoiCompat } from '#nortanegreen/store/bridge'
import { idOf, same } from '#nortanegreen/store/entries'
import type { taoKhoFirestore } from '#nortanegreen/store/store'
import { chooseFiles } from '#utils/offline/attachments'
import { keepOnDevice } from '#utils/device-store'
import { callFunction } from '#utils/server/functions'
import { publish } from '#utils/modules'
import { tellOfBoth } from '#utils/together/merged-members'
import { signOutHere } from '#utils/account/sign-out'
import { attachments } from './attachments'
import type { ApiOptions, CarbonAccount, CarbonApi, ListedLine, SignInState, WritableTable } from './contract'
import { downloadAgain, goiXuat } from './exports'
import { docCauTruc, phanTich, truongDich } from './import'
import { standardTemplates } from './standard-templates'
import { nhomCoSan, quantityChanges, sortedLines, tomTatBieuMau } from './templates'

/** Filled by `khoiTaoApiNortaneGreen`, which the page calls after the sign-in. */
export const carbonApi = { LA_WEB: true } as CarbonApi

/**
 * Milliseconds between two announcements of presence in `bieuMau.coMat`, so 20 seconds.
 */
const SIGN_OF_LIFE = 20_000
/**
 * Takes JSON text or a value that is parsed already. Broken text, null and anything that is no
 * array all give an empty list, so one bad field in a derived factor cannot fail the whole list of
 * factors.
 */
const list = (json: unknown): never[] => {
  try {
    const read: unknown = typeof json === 'string' ? JSON.parse(json) : json
    return Array.isArray(read) ? (read as never[]) : []
  } catch {
    return []
  }
}
/** These say nothing without each other: who changes one of them has given them all. */
const AMOUNT = ['so_luong', 'gia_tri', 'don_vi', 'san_luong', 'don_vi_san_luong', 'he_so_quy_doi_kg']
/** What somebody changed since the form first showed the record. */
const changedSince = (shown: object | undefined, fields: object) =>
  shown
    ? Object.fromEntries(
        Object.entries(fields).filter(([name, value]) => !same((shown as Record<string, unknown>)[name], value)),
      )
    : fields

/**
 * Opens the store for the signed-in person and hangs every operation on the one `carbonApi`
 * object. The operations are closures over this store and `user`, so they work on the store that
 * is returned here.
 */
export function khoiTaoApiNortaneGreen(options: ApiOptions) {
  const { firestore, nguoi = 'web', vaiTro = 'user', capRieng, uid = '', khiDoiDuLieu } = options
  // Both store factories come from the registry by name; the imports above bring only their types,
  // so a wrong name shows at run time and not at compile time.
  const { taoCauNoiCompat: bridge } = napModun<{ taoCauNoiCompat: typeof taoCauNoiCompat }>('kho/cau-noi')
  const { taoKhoFirestore: open } = napModun<{ taoKhoFirestore: typeof taoKhoFirestore }>('kho/kho-firestore')
  const store = open(bridge(firestore), { nguoi: () => nguoi })
  if (khiDoiDuLieu) store.khiDoiDuLieu(khiDoiDuLieu)

  // The rights are worked out once, from the role and grants given here. A role changed later
  // counts only after another call of this function.
  const user = { ten: nguoi, vai_tro: vaiTro, quyen: quyenCua(vaiTro, capRieng), uid }
  function doiQuyen(right: CarbonRight) {
    if (!user.quyen.includes(right)) throw new Error(REFUSALS[right])
  }
  /** Writes go to the open period: another one may have been opened since the screen was drawn. */
  function mustBeOpen(period?: number | null) {
    // The ids are compared as text, so 7 and '7' are the same period. Without a period the check
    // passes, and the write goes to whatever period is open.
    if (period != null && String(period) !== store.duAnId)
      throw new Error('Kỳ báo cáo này không còn mở. Mở lại rồi thử lần nữa.')
  }
  function mustEdit(period?: number | null) {
    doiQuyen('sua_du_lieu')
    mustBeOpen(period)
  }
  const mayWrite = (table: WritableTable) => doiQuyen(table === 'doanh_nghiep' ? 'quan_tri' : 'sua_du_lieu')
  // These three tables are not tied to the open period, so `ghi` writes them without asking which
  // period is open.
  const ofPeriod = (table: WritableTable) => !['du_an', 'doanh_nghiep', 'he_so_phat_thai'].includes(table)

  const lines = () => store.danhSachDongLCI() as ListedLine[]
  const templates = () =>
    (store.danhSachBieuMau() as unknown as EntryTemplate[]).sort(
      (one, other) => (one.thu_tu ?? 0) - (other.thu_tu ?? 0) || (one.ma < other.ma ? -1 : 1),
    )
  // Looks only among the open period's templates, comparing ids as text. An unknown id throws, so
  // callers never get undefined.
  function template(id: number) {
    const found = templates().find((one) => String(one.id) === String(id))
    if (!found) throw new Error(`Không tìm thấy biểu mẫu ${id}`)
    return found
  }
  /** Writes what somebody changed in a form; he hears where others gave the same fields another value since. */
  async function suaTu(table: WritableTable | 'cham_chat_luong', id: number, changes: object, original?: object) {
    // Without `original` every given field counts as changed. With it, a form may hand over its
    // whole record and still write only what differs.
    const changed = changedSince(original, changes)
    // If one of the amount fields changed, the others must go along. From amount 3 in kg to 5,
    // `changed` holds only `so_luong`, and `beside` names the other five fields.
    const beside = AMOUNT.some((name) => name in changed) ? AMOUNT.filter((name) => !(name in changed)) : []
    // Blanking the fields in `beside` makes them look changed to the second comparison, so
    // `don_vi` 'kg' is written with the new amount. A field that the form did not hand over is
    // still left out, because `changedSince` goes through `changes` alone.
    const shown = original && { ...original, ...Object.fromEntries(beside.map((name) => [name, undefined])) }
    const mine = changedSince(shown, changes)
    const report = await store.sua(table, id, mine)
    if (shown) tellOfBoth({ shown, mine, stored: report.truoc })
    return report
  }
  // Builds a reading operation: it waits for the period's data and hands them to `choose`. Most
  // lists in `danhMuc` are made this way, so they differ only in what they pick.
  const read =
    <Answer>(choose: (data: Awaited<ReturnType<typeof store.duLieu>>) => Answer) =>
    async (period: number) =>
      choose(await store.duLieu(period))

  // Fills the existing object instead of replacing it, because other modules may already hold
  // `carbonApi`. `satisfies` checks this literal against the contract, which the cast at the
  // declaration does not do.
  Object.assign(carbonApi, {
    LA_WEB: true,

    heThong: {
      // The screens decide by `kha_nang` what to offer. It has to agree with the operations below:
      // `xuat_pdf` is false, and `xuat` has no `pdf`.
      thongTin: async () => ({
        duong_dan_db: `Firestore · ${firestore.app.options.projectId ?? ''}`,
        phien_ban_app: 'NortaneGreen',
        phien_ban_engine: ENGINE_VERSION,
        nen: 'nortanegreen',
        kha_nang: { xuat_pdf: false, hop_thoai_tep: false, mo_tep_ngoai: false, tai_ve: true, nhieu_nguoi: true },
      }),
      khiDoiCSDL: () => {},
    },

    phien: {
      trangThai: () => callFunction<SignInState>('cfpPhien'),
      dangXuat: signOutHere,
    },

    seed: {
      async dorvan() {
        doiQuyen('quan_tri')
        return callFunction('cfpNapDuLieuMau')
      },
    },

    duAn: {
      danhSach: () => store.danhSachDuAn(),
      async lay(id) {
        if (id == null || String(id) === store.duAnId) return store.layDuAn()
        const period = await store.moKy(id)
        // Remembered only once the period has opened: when `moKy` fails, the device keeps its
        // earlier choice.
        keepOnDevice('nortanegreen_ky', String(id))
        return period
      },
      dangKhoa: read(({ du_an }) => isLocked(du_an)),
      async nhanBan(source, { ma, ten, ky_du_lieu }, { giu_so_luong }) {
        doiQuyen('sua_du_lieu')
        return callFunction('cfpNhanBanKy', { du_an_id: source, ma, ten, ky_du_lieu, giu_so_luong })
      },
    },

    doanhNghiep: { danhSach: () => store.danhSachDoanhNghiep() },

    danhMuc: {
      lci: read(lineList),
      sanPham: read(productList),
      diaDiem: read((data) => data.dia_diem),
      bangChung: read((data) => data.bang_chung),
      raSoat: read((data) => data.ra_soat),
      heSo: read((data) => factorsOf(data) as Awaited<ReturnType<CarbonApi['danhMuc']['heSo']>>),
      heSoDaDoi: read(changedFactors),
      heSoDanXuat: read((data) =>
        (data.he_so_dan_xuat as DerivedFactor[]).map((factor) => ({
          ...factor,
          thanh_phan: list(factor.thanh_phan_json),
          quy_doi: list(factor.quy_doi_json),
        })),
      ),
      moDun: read(moduleList),
      congDoan: read(stageList),
      chamChatLuong: read((data) => data.cham_chat_luong),
      lanTinh: (period) => store.danhSachLanTinh(period),
      nhatKy: (period) => store.danhSachNhatKy(period),
    },

    ghi: {
      // For a period, `trang_thai` stands before the given fields, so they may override it, while
      // `doanh_nghiep_id` stands after them, so the owner's value wins over one among the fields.
      async them(table, fields, owner = {}) {
        mayWrite(table)
        if (ofPeriod(table)) mustBeOpen(owner.du_an_id)
        if (table !== 'du_an') return store.them(table, fields, owner)
        return store.them(table, { trang_thai: 'DANG_LAM', ...fields, doanh_nghiep_id: owner.doanh_nghiep_id ?? null })
      },
      async sua(table, id, changes, { goc, ...owner } = {}) {
        mayWrite(table)
        if (ofPeriod(table)) mustBeOpen(owner.du_an_id)
        // The period's record is asked for by id, since the one being edited need not be the open
        // one. Once it is locked, only somebody with `quan_tri` may change it, and that includes
        // unlocking it.
        if (table === 'du_an' && isLocked(await store.layBanGhiDuAn(id)) && !user.quyen.includes('quan_tri'))
          throw new Error(`${LOCKED}: ${REFUSALS.quan_tri.toLowerCase()}`)
        return suaTu(table, id, changes, goc)
      },
      async xoa(table, id, owner = {}) {
        mayWrite(table)
        if (ofPeriod(table)) mustBeOpen(owner.du_an_id)
        if (table !== 'du_an') return store.xoa(table, id)
        // `mayWrite` asked only for `sua_du_lieu` here; deleting a whole period takes `quan_tri`
        // as well. The store closes the period only after the server has answered, so a failed
        // deletion leaves it open.
        doiQuyen('quan_tri')
        await callFunction('cfpXoaKy', { du_an_id: id })
        if (String(id) === store.duAnId) store.dongKy()
        return 1
      },
      async chamChatLuong(period, score, original) {
        mustEdit(period)
        // A data set is known by `bo_du_lieu`: a score that exists is changed, otherwise one is
        // added whose id is derived from that name. Scoring the same set again therefore does not
        // add a second record.
        const known = store.danhSachChamChatLuong().find((one) => one.bo_du_lieu === score.bo_du_lieu)
        if (known?.id) await suaTu('cham_chat_luong', known.id, score, original)
        else await store.them('cham_chat_luong', score, { id: idOf(score.bo_du_lieu) })
      },
      async xoaChamChatLuong(period, id) {
        mustEdit(period)
        await store.xoa('cham_chat_luong', id)
      },
    },

    tinh: {
      // Of the period itself only the fields in `PERIOD_FIGURES` count. They go in as an array in
      // fixed order, so the text does not depend on the order of the record's own fields.
      dauVao(period) {
        mustBeOpen(period)
        const { du_an, san_pham, he_so, dong_lci, cham_chat_luong } = store.duLieuChoEngine()
        const settings = PERIOD_FIGURES.map((name) => du_an?.[name as keyof typeof du_an])
        return JSON.stringify([settings, san_pham, he_so, dong_lci, cham_chat_luong])
      },
      async chay(period, save = false) {
        mustBeOpen(period)
        const input = store.duLieuChoEngine()
        const result = await runEngineInSteps(input, tuyChonEngine(store.layDuAn()))
        if (!save) return result
        // Asked only when the result is to be saved, and after the computation: without the right
        // such a call fails and gives no result, while the same call without `save` succeeds.
        doiQuyen('sua_du_lieu')
        return { ...result, lan_tinh_id: await store.luuLanTinh(period, result) }
      },
      soSanh: (a, b) => store.soSanhLanTinh(a, b),
      danhSach: () => store.danhSachLanTinhToanDoanhNghiep(),
    },

    bieuMau: {
      danhSach: async (period) => {
        mustBeOpen(period)
        return tomTatBieuMau(templates(), lines())
      },
      dong: async (id) => sortedLines(template(id), lines()),
      async ghi(id, changes, note) {
        doiQuyen('sua_du_lieu')
        const wanted = template(id)
        const { bo_qua, chi_tiet } = quantityChanges(wanted, lines(), changes)
        const ghi_chu = `Nhập theo biểu mẫu ${wanted.ma}${note ? ` – ${note}` : ''}`
        // Keeps what the person saw for each line, by id as text, so that it can be joined to the
        // accepted changes below.
        const seen = new Map(changes.map((change) => [String(change.id), change]))
        const dong = chi_tiet.map(({ id, moi }) => {
          const { cu, don_vi } = seen.get(String(id))!
          // What the store compares before it writes. `cu` 10 with `don_vi` 'kg' gives both
          // values; `cu` null means that the person saw an empty amount and is compared too. Only
          // a missing `cu` turns the comparison off, and then `don_vi` is not looked at either.
          const daThay = cu === undefined ? {} : { so_luong: cu, ...(don_vi !== undefined && { don_vi }) }
          return { id, so_luong: moi, daThay }
        })
        const xung_dot = dong.length ? await store.suaSoLuong(dong, ghi_chu) : []
        // Lines in conflict were not written, so they leave both the count and the details: three
        // accepted changes with one conflict give `da_ghi` 2.
        const written = chi_tiet.filter(({ id }) => !xung_dot.includes(id))
        return { da_ghi: written.length, bo_qua, chi_tiet: written, xung_dot }
      },
      // Goes through `danhMuc.lci` and not through `lines()`, so it also answers for a period that
      // is not open.
      nhomCoSan: async (period) => nhomCoSan(await carbonApi.danhMuc.lci(period)),
      async them(period, fields) {
        mustEdit(period)
        return store.them('bieu_mau', fields)
      },
      async sua(id, changes, { goc } = {}) {
        doiQuyen('sua_du_lieu')
        return suaTu('bieu_mau', id, changes, goc)
      },
      async napChuan(period) {
        mustEdit(period)
        // Codes decide what is missing, so templates that people have edited stay as they are, and
        // a second call adds nothing. The additions run one after another; if one fails, those
        // before it remain.
        const known = new Set(templates().map(({ ma }) => ma))
        const missing = standardTemplates().filter(({ ma }) => !known.has(ma))
        for (const one of missing) await store.them('bieu_mau', one, { id: idOf(one.ma) })
        return { da_them: missing.length }
      },
      coMat(id, callback) {
        const announce = () => void store.baoCoMat(uid, id, nguoi).catch(console.warn)
        // Announces at once, as the interval fires for the first time only after 20 seconds.
        announce()
        const timer = setInterval(announce, SIGN_OF_LIFE)
        const stop = store.theoDoiCoMat(id, uid, callback)
        return () => {
          // The timer must stop before the presence is withdrawn, or a later tick would announce
          // the person again. A failed announcement is only logged, since presence must not
          // disturb the entry of data.
          clearInterval(timer)
          stop()
          void store.baoCoMat(uid, null).catch(console.warn)
        }
      },
    },

    nhap: {
      truongDich: async () => truongDich(),
      docCauTruc,
      phanTich(file, request) {
        const dia_diem = store.danhSachDiaDiem().map(({ ten }) => ten)
        // Factors and site names come from the open period and stand after the request, so they
        // replace any that the caller gave.
        return phanTich(file, { ...request, he_so: store.danhSachHeSo(), dia_diem })
      },
      async ghi(period, found, { nguon_import, thay_the }) {
        mustEdit(period)
        // The sheet's extra columns become fields of the line itself. Where a name occurs in both,
        // the line's own value wins because it is spread last.
        const dong = found.map(({ khac, ...line }) => ({ ...khac, ...line }))
        return callFunction('cfpNhapDong', { du_an_id: period, dong, nguon_import, thay_the })
      },
    },

    tep: {
      async chonTepNhap() {
        const [file] = await chooseFiles('.xlsx,.xls,.csv')
        // The file turns into its name wherever it is used as text. Choosing nothing gives null.
        return file ? Object.assign(file, { toString: () => file.name }) : null
      },
      chonThuMucXuat: async () => 'thư mục tải về của trình duyệt',
      moThuMuc: async (file) => downloadAgain(file),
    },

    xuat: {
      async workbook(period) {
        doiQuyen('xuat')
        return (await goiXuat('workbook', period))[0] ?? ''
      },
      async baoCao(period, _target, product, how = {}) {
        doiQuyen('xuat')
        return goiXuat('bao_cao', period, product, how)
      },
      async nhatKy(period) {
        doiQuyen('xuat')
        const so_muc = await store.demNhatKy(period)
        return { so_muc, tep: (await goiXuat('nhat_ky', period))[0] ?? '' }
      },
    },

    dinhKem: attachments(store, mustEdit),

    nguoiDung: {
      async danhSach() {
        doiQuyen('quan_tri')
        return (await callFunction<{ tai_khoan: CarbonAccount[] }>('cfpTaiKhoan')).tai_khoan
      },
      async them(account) {
        doiQuyen('quan_tri')
        await callFunction('cfpDatVaiTro', account)
      },
      async sua(id, changes) {
        doiQuyen('quan_tri')
        // The same server function as in `them`, but here the person is named by account id and
        // there by sign-in name.
        await callFunction('cfpDatVaiTro', { id, ...changes })
      },
      async xoa(id) {
        doiQuyen('quan_tri')
        await callFunction('cfpBoVaiTro', { id })
      },
    },
  } satisfies CarbonApi)
  return store
}

// Published while the module loads, when the object holds only `LA_WEB`; the operations appear on
// it once `khoiTaoApiNortaneGreen` has run.
publish({ api: carbonApi, khoiTaoApiNortaneGreen })
