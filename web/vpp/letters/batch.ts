// The signed letters that the clerk has dropped: read by the AI one after another, matched, checked, corrected.
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { askAi } from '#utils/server/ai-gateway'
import { fileToBase64 } from '#utils/server/base64'
import { newCode } from '#utils/codes'
import { dayOf, today } from '#utils/dates'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { sha256 } from '#utils/papers/digest'
import { publish } from '#utils/modules'
import { TEP_TOI_DA, TT_CHO_VAN_BAN } from '#vpp/constants'
import { isOfDepartment } from '#vpp/core/department-scope'
import { outsideId } from '#vpp/core/lines'
import { newestFirst, orderIn, readOrders, codeOf } from '#vpp/orders/steps'
import { allDepartments, allProducts, allSessions, refill } from '#vpp/page'
import { canhBaoVanBan, type Check } from './core/checks'
import {
  areCountedAlike,
  type Comparison,
  khoaTen,
  khopDonVi,
  khopSanPham,
  type LetterLine,
  soVoiDon,
} from './core/matching'
import {
  chuanHoaKetQuaAI,
  docNgayVN,
  jsonInText,
  LOI_DAN_AI_VPP,
  READ_LETTER,
  type Reading,
  yearOfLetter,
} from './core/reading'

export interface Line extends LetterLine {
  dvt: string
  ghiChu: string
  /** How the product was found: also "chon-tay" by the clerk, "ngoai" outside the catalogue. */
  cach: '' | 'goi-khac' | 'trung-ten' | 'chon-tay' | 'ngoai'
  goiY: { id: string; diem: number }[]
  /** Dropped by the clerk. */
  bo: boolean
  /** Added by him. */
  tay?: boolean
}

export type State = 'cho' | 'doc' | 'xong' | 'loi' | 'luu' | 'da-nhan' | 'bo'

export interface Letter {
  /** Of the order that it becomes when none waits for it: sent twice it is stored once. */
  newId: string
  file: File
  ten: string
  /** For the preview. */
  url: string
  trangThai: State
  hash: string
  kq?: Reading
  /** The clerk types what he reads: the AI could not. */
  tay?: boolean
  model: string
  /** Name of the department, '' when none was found. */
  donVi: string
  dong: Line[]
  trungTep: string
  trungSo: string
  trungMa: string
  /** Orders of the same year with the letter's number: departments number their letters themselves. */
  cungSo: SupplyOrder[]
  /** Id of the waiting order, or "moi"; '' while the clerk has to choose. */
  donKhop: string
  khopTheo: '' | 'ma' | 'phong'
  soSanh: Comparison | null
  canhBao: Check[]
  loi: string
  /** Code of the order that it was accepted into. */
  maDon: string
}

export const letters: Letter[] = []
/** The orders that wait for their signed letter, newest first. */
export const waiting: SupplyOrder[] = []
export const intake = { session: '', waitingRead: false, problem: '' }

export const chosenSession = () => allSessions.find(({ id }) => id === intake.session)

export async function vbTaiDonCho() {
  try {
    const found = await readOrders([['status', 'in', TT_CHO_VAN_BAN]])
    refill(waiting, found.sort(newestFirst))
    Object.assign(intake, { waitingRead: true, problem: '' })
  } catch (error) {
    console.error('[VPP] tải đơn chờ văn bản:', error)
    intake.problem = reasonOf(error)
  }
  redraw()
}

// ---- files

/** A drawing with scripts in it (SVG) is no scan. */
const isReadable = ({ name, type }: File) => /pdf|image\/(?!svg)/i.test(type) || /\.pdf$/i.test(name)
/** Opened beside the page it runs with the page's rights: whatever is no picture is shown as a PDF. */
const shownAs = (file: File) => (file.type.startsWith('image/') ? file : new Blob([file], { type: 'application/pdf' }))

export function themTep(files: readonly File[]) {
  if (!intake.session) return showToast('Chọn đợt đăng ký trước khi tải văn bản', 'warning')
  for (const file of files) {
    if (!isReadable(file)) showToast(`${file.name}: chỉ nhận PDF hoặc ảnh`, 'warning')
    else if (file.size > TEP_TOI_DA) showToast(`${file.name}: tệp quá 15 MB`, 'warning')
    else letters.push(newLetter(file))
  }
  redraw()
  void docHangDoi()
}

const newLetter = (file: File): Letter => ({
  newId: newCode(),
  file,
  ten: file.name,
  url: URL.createObjectURL(shownAs(file)),
  trangThai: 'cho',
  hash: '',
  model: '',
  donVi: '',
  dong: [],
  trungTep: '',
  trungSo: '',
  trungMa: '',
  cungSo: [],
  donKhop: 'moi',
  khopTheo: '',
  soSanh: null,
  canhBao: [],
  loi: '',
  maDon: '',
})

const AT_ONCE = 2
let readers = 0

async function docHangDoi(): Promise<void> {
  const next = letters.find(({ trangThai }) => trangThai === 'cho')
  if (!next || readers >= AT_ONCE) return
  readers++
  next.trangThai = 'doc' // taken: the second reader looks for another one
  void docHangDoi()
  await docMot(next)
  readers--
  return docHangDoi()
}

// ---- reading

async function docMot(letter: Letter) {
  redraw()
  try {
    const { file } = letter
    letter.hash = await sha256(file)
    const answer = await askAi({
      app: 'vpp',
      system: LOI_DAN_AI_VPP,
      text: READ_LETTER,
      files: [{ base64: await fileToBase64(file), mimeType: file.type || 'application/pdf' }],
      json: true,
      maxOutputTokens: 16_000,
      thinkingBudget: 1024,
    })
    const result = chuanHoaKetQuaAI(jsonInText(answer))
    const donVi = khopDonVi(result.don_vi, allDepartments)?.name ?? ''
    const dong = result.mat_hang.map((one): Line => ({ ...one, ...khopSanPham(one.ten, allProducts), bo: false }))
    Object.assign(letter, { kq: result, model: answer.model ?? '', donVi, dong })
    // Its order may have been sent while the tab was open.
    await Promise.all([findDuplicates(letter), vbTaiDonCho()])
    matchOrder(letter)
    if ((letter.trangThai as State) !== 'bo') letter.trangThai = 'xong'
  } catch (error) {
    console.error('[VPP] đọc văn bản:', error)
    if ((letter.trangThai as State) !== 'bo') letter.trangThai = 'loi'
    letter.loi = reasonOf(error)
  }
  matchAgain()
  redraw()
}

const codeIn = (order?: SupplyOrder) => (order ? codeOf(order) : '')

/** Asked again right before the acceptance: another clerk may have been faster. */
export async function findDuplicates(letter: Letter) {
  const { hash, kq } = letter
  const holding = async (field: string, value = '') => {
    if (!value) return []
    const { docs } = await getDocsFromServer(query(collection(db, SUPPLY_ORDERS), where(field, '==', value)))
    return docs.flatMap((one) => orderIn(one) ?? []).filter(({ status }) => status !== 'Đã hủy')
  }
  const [files, numbers, codes] = await Promise.all([
    holding('vbHash', hash),
    holding('vbSo', kq?.so_van_ban),
    holding('maDK', kq?.ma_dk),
  ])
  letter.trungTep = codeIn(files[0])
  letter.trungMa = codeIn(codes.find(({ vanBanKy }) => vanBanKy))
  const year = (docNgayVN(kq?.ngay_van_ban ?? '') || today()).slice(0, 4)
  letter.cungSo = numbers.filter((order) => yearOfLetter(order) === year)
}

/** Also where the department has got another name since the order was sent. */
const isOfUnit = (order: SupplyOrder, name: string) => {
  const units = allDepartments.filter((one) => one.name === name)
  return !!name && isOfDepartment(order, { ...(units.length === 1 && { id: units[0]!.id }), name })
}

/** By its code; without one, the one order that waits for the letter's department. A code means no other order. */
function matchOrder(letter: Letter, byCode = true) {
  const { kq } = letter
  const coded = byCode && kq?.ma_dk ? waiting.find(({ maDK }) => maDK === kq.ma_dk) : undefined
  const ofDepartment = waiting.filter((order) => isOfUnit(order, letter.donVi))
  if (coded) {
    Object.assign(letter, { donKhop: coded.id, khopTheo: 'ma', donVi: letter.donVi || coded.department })
  } else if (kq?.ma_dk) {
    Object.assign(letter, { donKhop: '', khopTheo: '' })
  } else if (ofDepartment.length === 1) {
    Object.assign(letter, { donKhop: ofDepartment[0]!.id, khopTheo: 'phong' })
  } else Object.assign(letter, { donKhop: 'moi', khopTheo: '' })
  takeFromOrder(letter)
}

const emptyLine = (): Line => ({ ten: '', dvt: '', sl: 0, ghiChu: '', productId: null, cach: '', goiY: [], bo: false })
/** Nobody has typed anything else than what the order before says. */
const isAsOrdered = ({ dong, soSanh }: Letter) =>
  !dong.length || (!!soSanh && !soSanh.khac.length && !soSanh.them.length && !soSanh.thieu.length)

/**
 * The letter was printed from its order: its lines are that order's products, also when the catalogue has renamed, paused or
 * deleted them since, or has another one of nearly the same name.
 */
function takeFromOrder(letter: Letter) {
  const items = waiting.find(({ id }) => id === letter.donKhop)?.items ?? []
  if (letter.tay && items.length && isAsOrdered(letter))
    letter.dong = items.map(({ name, productName, unit, quantity }) => ({
      ...emptyLine(),
      ten: name || productName || '',
      dvt: unit,
      sl: quantity,
    }))
  for (const line of letter.dong) {
    if (line.cach === 'chon-tay' || line.cach === 'ngoai') continue
    const own = items.find(({ name, productName }) => khoaTen(name || productName) === khoaTen(line.ten))
    if (own?.productId) Object.assign(line, { productId: own.productId, cach: 'trung-ten', goiY: [] })
  }
}

/**
 * The same file stands earlier in the batch. One that the clerk dropped, maybe by mistake, is in nobody's way; of one that was
 * accepted the server knows, also that its order has been deleted since.
 */
const hasTwin = (letter: Letter) =>
  letters
    .slice(0, letters.indexOf(letter))
    .some(({ hash, trangThai }) => hash === letter.hash && trangThai !== 'bo' && trangThai !== 'da-nhan')

/** What follows from the letter as it stands, after every change to it. */
export function tinhLai(letter: Letter) {
  const { kq, dong, donKhop } = letter
  const order = waiting.find(({ id }) => id === donKhop)
  if (kq) {
    if (letter.tay) kq.mat_hang = dong.flatMap(({ ten, dvt, sl, ghiChu, bo }) => (bo ? [] : { ten, dvt, sl, ghiChu }))
    letter.trungSo = codeIn(letter.cungSo.find((one) => isOfUnit(one, letter.donVi)))
    letter.soSanh = order
      ? soVoiDon(
          dong.filter(({ productId, bo }) => productId && !bo),
          order.items,
        )
      : null
    const trungTep = letter.trungTep || (hasTwin(letter) ? 'trong lô này' : '')
    letter.canhBao = canhBaoVanBan({ ...letter, kq, trungTep }, chosenSession())
    if (!donKhop && !letter.trungMa)
      letter.canhBao.push({ muc: 'chan', text: 'Chọn đơn đăng ký của văn bản này, hoặc tạo đơn mới từ văn bản' })
    const tell = (text: string) => letter.canhBao.push({ muc: 'luu-y', text })
    if (kq.ma_dk && !waiting.some(({ maDK }) => maDK === kq.ma_dk))
      tell(`Văn bản có mã ${kq.ma_dk} nhưng không thấy đơn đang chờ mang mã này (đơn đã nhận rồi, hoặc bị xoá)`)
    if (order && letter.donVi && !isOfUnit(order, letter.donVi))
      tell(`Đơn ${codeOf(order)} là của "${order.department}", văn bản của "${letter.donVi}" — kiểm lại đơn và đơn vị`)
    const recounted = dong.flatMap(({ productId, ten, dvt, bo }) => {
      const unit = order?.items.find((one) => one.productId === productId)?.unit
      return bo || areCountedAlike(dvt, unit) ? [] : `${ten} (văn bản: ${dvt}, đơn: ${unit})`
    })
    if (recounted.length) tell(`Đơn vị tính khác đơn đã đăng ký, xem lại số lượng: ${recounted.join('; ')}`)
    const others = donKhop === 'moi' ? waiting.filter((one) => isOfUnit(one, letter.donVi)).length : 0
    if (others)
      tell(`${letter.donVi} có ${others} đơn đang chờ văn bản ký — chọn đơn của văn bản này, kẻo cấp hàng hai lần`)
    // In January letters of the old year's session still come in, while the new one is chosen.
    const session = donKhop === 'moi' ? chosenSession() : undefined
    const day = docNgayVN(kq.ngay_van_ban)
    if (session && day && day < dayOf(session.startDate))
      tell(`Văn bản có trước khi đợt "${session.name}" mở, đơn mới sẽ vào đợt này — nếu là của đợt trước, chọn lại đợt`)
    if (letter.khopTheo === 'phong')
      tell('Văn bản không có mã đăng ký — app ghép với đơn đang chờ DUY NHẤT của đơn vị này, kiểm lại')
  }
  redraw()
}

/** The list of waiting orders has changed: the clerk chooses for letters whose order no longer waits. */
export function matchAgain() {
  for (const letter of letters)
    if (letter.trangThai === 'xong') {
      if (letter.donKhop !== 'moi' && !waiting.some(({ id }) => id === letter.donKhop))
        Object.assign(letter, { donKhop: '', khopTheo: '' })
      tinhLai(letter)
    }
}

export const isReady = ({ trangThai, canhBao }: Letter) =>
  trangThai === 'xong' && !canhBao.some(({ muc }) => muc === 'chan')

// ---- what the clerk does; letters and lines by their positions

const at = (letter: number, line: number) => letters[letter]?.dong[line]

function change(letter: number, line: number, values: Partial<Line>) {
  const one = at(letter, line)
  if (!one) return
  Object.assign(one, values)
  tinhLai(letters[letter]!)
}

export function vbDocLai(letter: number) {
  Object.assign(letters[letter]!, { trangThai: 'cho', loi: '' })
  redraw()
  void docHangDoi()
}

export async function enterByHand(position: number) {
  const letter = letters[position]!
  const kq = chuanHoaKetQuaAI({})
  Object.assign(letter, { tay: true, kq, dong: [], donKhop: '', khopTheo: '', loi: '', trangThai: 'xong' })
  tinhLai(letter)
  try {
    letter.hash ||= await sha256(letter.file)
    await Promise.all([findDuplicates(letter), vbTaiDonCho()])
  } catch (error) {
    console.error('[VPP]', error)
  }
  tinhLai(letter)
}

/** What stands on the paper, typed by the clerk. */
export function setReading(position: number, values: Partial<Reading>) {
  const letter = letters[position]!
  Object.assign(letter.kq!, values)
  tinhLai(letter)
}

export function addLetterLine(position: number) {
  const letter = letters[position]!
  letter.dong.push({ ...emptyLine(), tay: true })
  tinhLai(letter)
}

export function vbBo(letter: number) {
  const one = letters[letter]!
  one.trangThai = 'bo'
  URL.revokeObjectURL(one.url)
  matchAgain()
  redraw()
}

export function vbChonSP(letter: number, line: number, name: string) {
  const typed = name.trim()
  if (!typed) return change(letter, line, { productId: null, cach: '' })
  const product =
    allProducts.find((one) => one.name === typed) ?? allProducts.find((one) => khoaTen(one.name) === khoaTen(typed))
  if (product) return change(letter, line, { productId: product.id, cach: 'chon-tay' })
  showToast(`Không có "${typed}" trong danh mục — chọn từ danh sách gợi ý, hoặc bấm "Ngoài danh mục"`, 'warning')
  redraw()
}

export const vbGoiY = (letter: number, line: number, productId: string) =>
  change(letter, line, { productId, cach: 'chon-tay' })
export const vbNgoai = (letter: number, line: number) =>
  change(letter, line, { productId: outsideId(at(letter, line)?.ten ?? ''), cach: 'ngoai' })
export const setLineName = (letter: number, line: number, ten: string) =>
  change(letter, line, { ten, ...(at(letter, line)?.cach !== 'chon-tay' && khopSanPham(ten, allProducts)) })
export const setLineUnit = (letter: number, line: number, dvt: string) => change(letter, line, { dvt })
export const vbBoDong = (letter: number, line: number) => change(letter, line, { bo: !at(letter, line)?.bo })
export const vbSL = (letter: number, line: number, quantity: string | number) =>
  change(letter, line, { sl: Number(quantity) || 0 })

export function vbDonVi(position: number, name: string) {
  const letter = letters[position]!
  letter.donVi = name
  if (letter.khopTheo !== 'ma') matchOrder(letter, false)
  tinhLai(letter)
}

export function vbDon(position: number, order: string) {
  const letter = letters[position]!
  Object.assign(letter, { donKhop: order, khopTheo: '' })
  if (letter.tay) letter.donVi = waiting.find(({ id }) => id === order)?.department ?? letter.donVi
  takeFromOrder(letter)
  tinhLai(letter)
}

publish({ vbTaiDonCho, vbDocLai, vbBo, vbChonSP, vbGoiY, vbNgoai, vbBoDong, vbSL, vbDonVi, vbDon })
