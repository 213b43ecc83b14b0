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
import { LARGEST_LETTER, AWAITING_LETTER } from '#vpp/constants'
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
  LETTER_PROMPT,
  READ_LETTER,
  type Reading,
  yearOfLetter,
} from './core/reading'

export interface Line extends LetterLine {
  dvt: string
  ghiChu: string
  /** How the product was found: also "clerk", who chose it, and "outside" the catalogue. */
  foundBy: '' | 'other-name' | 'name' | 'clerk' | 'outside'
  suggestions: { id: string; likeness: number }[]
  /** Dropped by the clerk. */
  isDropped: boolean
  /** Added by him. */
  isTyped?: boolean
}

export type State = 'waiting' | 'reading' | 'read' | 'failed' | 'saving' | 'accepted' | 'dropped'

export interface Letter {
  /** Of the order that it becomes when none waits for it: sent twice it is stored once. */
  newId: string
  file: File
  fileName: string
  /** For the preview. */
  url: string
  state: State
  hash: string
  reading?: Reading
  /** The clerk types what he reads: the AI could not. */
  isTyped?: boolean
  model: string
  /** Name of the department, '' when none was found. */
  department: string
  lines: Line[]
  orderOfFile: string
  orderOfNumber: string
  orderOfCode: string
  /** Orders of the same year with the letter's number: departments number their letters themselves. */
  ordersOfNumber: SupplyOrder[]
  /** Id of the waiting order, or "moi"; '' while the clerk has to choose. */
  orderId: string
  matchedBy: '' | 'code' | 'department'
  comparison: Comparison | null
  checks: Check[]
  problem: string
  /** Code of the order that it was accepted into. */
  acceptedInto: string
}

export const letters: Letter[] = []
/** The orders that wait for their signed letter, newest first. */
export const waiting: SupplyOrder[] = []
export const intake = { session: '', waitingRead: false, problem: '' }

export const chosenSession = () => allSessions.find(({ id }) => id === intake.session)

export async function vbTaiDonCho() {
  try {
    const found = await readOrders([['status', 'in', AWAITING_LETTER]])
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
    else if (file.size > LARGEST_LETTER) showToast(`${file.name}: tệp quá 15 MB`, 'warning')
    else letters.push(newLetter(file))
  }
  redraw()
  void readNext()
}

const newLetter = (file: File): Letter => ({
  newId: newCode(),
  file,
  fileName: file.name,
  url: URL.createObjectURL(shownAs(file)),
  state: 'waiting',
  hash: '',
  model: '',
  department: '',
  lines: [],
  orderOfFile: '',
  orderOfNumber: '',
  orderOfCode: '',
  ordersOfNumber: [],
  orderId: 'moi',
  matchedBy: '',
  comparison: null,
  checks: [],
  problem: '',
  acceptedInto: '',
})

const PARALLEL = 2
let readers = 0

async function readNext(): Promise<void> {
  const next = letters.find(({ state }) => state === 'waiting')
  if (!next || readers >= PARALLEL) return
  readers++
  next.state = 'reading' // taken: the second reader looks for another one
  void readNext()
  await readLetter(next)
  readers--
  return readNext()
}

// ---- reading

async function readLetter(letter: Letter) {
  redraw()
  try {
    const { file } = letter
    letter.hash = await sha256(file)
    const answer = await askAi({
      app: 'vpp',
      system: LETTER_PROMPT,
      text: READ_LETTER,
      files: [{ base64: await fileToBase64(file), mimeType: file.type || 'application/pdf' }],
      json: true,
      maxOutputTokens: 16_000,
      thinkingBudget: 1024,
    })
    const result = chuanHoaKetQuaAI(jsonInText(answer))
    const department = khopDonVi(result.don_vi, allDepartments)?.name ?? ''
    const lines = result.mat_hang.map((one): Line => ({
      ...one,
      ...khopSanPham(one.ten, allProducts),
      isDropped: false,
    }))
    Object.assign(letter, { reading: result, model: answer.model ?? '', department, lines })
    // Its order may have been sent while the tab was open.
    await Promise.all([findDuplicates(letter), vbTaiDonCho()])
    matchOrder(letter)
    if ((letter.state as State) !== 'dropped') letter.state = 'read'
  } catch (error) {
    console.error('[VPP] đọc văn bản:', error)
    if ((letter.state as State) !== 'dropped') letter.state = 'failed'
    letter.problem = reasonOf(error)
  }
  matchAgain()
  redraw()
}

const codeIn = (order?: SupplyOrder) => (order ? codeOf(order) : '')

/** Asked again right before the acceptance: another clerk may have been faster. */
export async function findDuplicates(letter: Letter) {
  const { hash, reading } = letter
  const holding = async (field: string, value = '') => {
    if (!value) return []
    const { docs } = await getDocsFromServer(query(collection(db, SUPPLY_ORDERS), where(field, '==', value)))
    return docs.flatMap((one) => orderIn(one) ?? []).filter(({ status }) => status !== 'Đã hủy')
  }
  const [files, numbers, codes] = await Promise.all([
    holding('vbHash', hash),
    holding('vbSo', reading?.so_van_ban),
    holding('maDK', reading?.ma_dk),
  ])
  letter.orderOfFile = codeIn(files[0])
  letter.orderOfCode = codeIn(codes.find(({ vanBanKy }) => vanBanKy))
  const year = (docNgayVN(reading?.ngay_van_ban ?? '') || today()).slice(0, 4)
  letter.ordersOfNumber = numbers.filter((order) => yearOfLetter(order) === year)
}

/** Also where the department has got another name since the order was sent. */
const isOfUnit = (order: SupplyOrder, name: string) => {
  const units = allDepartments.filter((one) => one.name === name)
  return !!name && isOfDepartment(order, { ...(units.length === 1 && { id: units[0]!.id }), name })
}

/** By its code; without one, the one order that waits for the letter's department. A code means no other order. */
function matchOrder(letter: Letter, byCode = true) {
  const { reading } = letter
  const coded = byCode && reading?.ma_dk ? waiting.find(({ maDK }) => maDK === reading.ma_dk) : undefined
  const ofDepartment = waiting.filter((order) => isOfUnit(order, letter.department))
  if (coded) {
    Object.assign(letter, { orderId: coded.id, matchedBy: 'code', department: letter.department || coded.department })
  } else if (reading?.ma_dk) {
    Object.assign(letter, { orderId: '', matchedBy: '' })
  } else if (ofDepartment.length === 1) {
    Object.assign(letter, { orderId: ofDepartment[0]!.id, matchedBy: 'department' })
  } else Object.assign(letter, { orderId: 'moi', matchedBy: '' })
  takeFromOrder(letter)
}

const emptyLine = (): Line => ({
  ten: '',
  dvt: '',
  sl: 0,
  ghiChu: '',
  productId: null,
  foundBy: '',
  suggestions: [],
  isDropped: false,
})
/** Nobody has typed anything else than what the order before says. */
const isAsOrdered = ({ lines, comparison }: Letter) =>
  !lines.length ||
  (!!comparison && !comparison.changed.length && !comparison.added.length && !comparison.missing.length)

/**
 * The letter was printed from its order: its lines are that order's products, also when the catalogue has renamed, paused or
 * deleted them since, or has another one of nearly the same name.
 */
function takeFromOrder(letter: Letter) {
  const items = waiting.find(({ id }) => id === letter.orderId)?.items ?? []
  if (letter.isTyped && items.length && isAsOrdered(letter))
    letter.lines = items.map(({ name, productName, unit, quantity }) => ({
      ...emptyLine(),
      ten: name || productName || '',
      dvt: unit,
      sl: quantity,
    }))
  for (const line of letter.lines) {
    if (line.foundBy === 'clerk' || line.foundBy === 'outside') continue
    const own = items.find(({ name, productName }) => khoaTen(name || productName) === khoaTen(line.ten))
    if (own?.productId) Object.assign(line, { productId: own.productId, foundBy: 'name', suggestions: [] })
  }
}

/**
 * The same file stands earlier in the batch. One that the clerk dropped, maybe by mistake, is in nobody's way; of one that was
 * accepted the server knows, also that its order has been deleted since.
 */
const hasTwin = (letter: Letter) =>
  letters
    .slice(0, letters.indexOf(letter))
    .some(({ hash, state }) => hash === letter.hash && state !== 'dropped' && state !== 'accepted')

/** What follows from the letter as it stands, after every change to it. */
export function checkAgain(letter: Letter) {
  const { reading, lines, orderId } = letter
  const order = waiting.find(({ id }) => id === orderId)
  if (reading) {
    if (letter.isTyped)
      reading.mat_hang = lines.flatMap(({ ten, dvt, sl, ghiChu, isDropped }) =>
        isDropped ? [] : { ten, dvt, sl, ghiChu },
      )
    letter.orderOfNumber = codeIn(letter.ordersOfNumber.find((one) => isOfUnit(one, letter.department)))
    letter.comparison = order
      ? soVoiDon(
          lines.filter(({ productId, isDropped }) => productId && !isDropped),
          order.items,
        )
      : null
    const orderOfFile = letter.orderOfFile || (hasTwin(letter) ? 'trong lô này' : '')
    letter.checks = canhBaoVanBan({ ...letter, reading, orderOfFile }, chosenSession())
    if (!orderId && !letter.orderOfCode)
      letter.checks.push({ kind: 'blocks', text: 'Chọn đơn đăng ký của văn bản này, hoặc tạo đơn mới từ văn bản' })
    const tell = (text: string) => letter.checks.push({ kind: 'informs', text })
    if (reading.ma_dk && !waiting.some(({ maDK }) => maDK === reading.ma_dk))
      tell(`Văn bản có mã ${reading.ma_dk} nhưng không thấy đơn đang chờ mang mã này (đơn đã nhận rồi, hoặc bị xoá)`)
    if (order && letter.department && !isOfUnit(order, letter.department))
      tell(
        `Đơn ${codeOf(order)} là của "${order.department}", văn bản của "${letter.department}" — kiểm lại đơn và đơn vị`,
      )
    const recounted = lines.flatMap(({ productId, ten, dvt, isDropped }) => {
      const unit = order?.items.find((one) => one.productId === productId)?.unit
      return isDropped || areCountedAlike(dvt, unit) ? [] : `${ten} (văn bản: ${dvt}, đơn: ${unit})`
    })
    if (recounted.length) tell(`Đơn vị tính khác đơn đã đăng ký, xem lại số lượng: ${recounted.join('; ')}`)
    const others = orderId === 'moi' ? waiting.filter((one) => isOfUnit(one, letter.department)).length : 0
    if (others)
      tell(`${letter.department} có ${others} đơn đang chờ văn bản ký — chọn đơn của văn bản này, kẻo cấp hàng hai lần`)
    // In January letters of the old year's session still come in, while the new one is chosen.
    const session = orderId === 'moi' ? chosenSession() : undefined
    const day = docNgayVN(reading.ngay_van_ban)
    if (session && day && day < dayOf(session.startDate))
      tell(`Văn bản có trước khi đợt "${session.name}" mở, đơn mới sẽ vào đợt này — nếu là của đợt trước, chọn lại đợt`)
    if (letter.matchedBy === 'department')
      tell('Văn bản không có mã đăng ký — app ghép với đơn đang chờ DUY NHẤT của đơn vị này, kiểm lại')
  }
  redraw()
}

/** The list of waiting orders has changed: the clerk chooses for letters whose order no longer waits. */
export function matchAgain() {
  for (const letter of letters)
    if (letter.state === 'read') {
      if (letter.orderId !== 'moi' && !waiting.some(({ id }) => id === letter.orderId))
        Object.assign(letter, { orderId: '', matchedBy: '' })
      checkAgain(letter)
    }
}

export const isReady = ({ state, checks }: Letter) => state === 'read' && !checks.some(({ kind }) => kind === 'blocks')

// ---- what the clerk does; letters and lines by their positions

const at = (letter: number, line: number) => letters[letter]?.lines[line]

function change(letter: number, line: number, values: Partial<Line>) {
  const one = at(letter, line)
  if (!one) return
  Object.assign(one, values)
  checkAgain(letters[letter]!)
}

export function vbDocLai(letter: number) {
  Object.assign(letters[letter]!, { state: 'waiting', problem: '' })
  redraw()
  void readNext()
}

export async function enterByHand(position: number) {
  const letter = letters[position]!
  const reading = chuanHoaKetQuaAI({})
  Object.assign(letter, {
    isTyped: true,
    reading,
    lines: [],
    orderId: '',
    matchedBy: '',
    problem: '',
    state: 'read',
  })
  checkAgain(letter)
  try {
    letter.hash ||= await sha256(letter.file)
    await Promise.all([findDuplicates(letter), vbTaiDonCho()])
  } catch (error) {
    console.error('[VPP]', error)
  }
  checkAgain(letter)
}

/** What stands on the paper, typed by the clerk. */
export function setReading(position: number, values: Partial<Reading>) {
  const letter = letters[position]!
  Object.assign(letter.reading!, values)
  checkAgain(letter)
}

export function addLetterLine(position: number) {
  const letter = letters[position]!
  letter.lines.push({ ...emptyLine(), isTyped: true })
  checkAgain(letter)
}

export function vbBo(letter: number) {
  const one = letters[letter]!
  one.state = 'dropped'
  URL.revokeObjectURL(one.url)
  matchAgain()
  redraw()
}

export function vbChonSP(letter: number, line: number, name: string) {
  const typed = name.trim()
  if (!typed) return change(letter, line, { productId: null, foundBy: '' })
  const product =
    allProducts.find((one) => one.name === typed) ?? allProducts.find((one) => khoaTen(one.name) === khoaTen(typed))
  if (product) return change(letter, line, { productId: product.id, foundBy: 'clerk' })
  showToast(`Không có "${typed}" trong danh mục — chọn từ danh sách gợi ý, hoặc bấm "Ngoài danh mục"`, 'warning')
  redraw()
}

export const vbGoiY = (letter: number, line: number, productId: string) =>
  change(letter, line, { productId, foundBy: 'clerk' })
export const vbNgoai = (letter: number, line: number) =>
  change(letter, line, { productId: outsideId(at(letter, line)?.ten ?? ''), foundBy: 'outside' })
export const setLineName = (letter: number, line: number, ten: string) =>
  change(letter, line, { ten, ...(at(letter, line)?.foundBy !== 'clerk' && khopSanPham(ten, allProducts)) })
export const setLineUnit = (letter: number, line: number, dvt: string) => change(letter, line, { dvt })
export const vbBoDong = (letter: number, line: number) =>
  change(letter, line, { isDropped: !at(letter, line)?.isDropped })
export const vbSL = (letter: number, line: number, quantity: string | number) =>
  change(letter, line, { sl: Number(quantity) || 0 })

export function vbDonVi(position: number, name: string) {
  const letter = letters[position]!
  letter.department = name
  if (letter.matchedBy !== 'code') matchOrder(letter, false)
  checkAgain(letter)
}

export function vbDon(position: number, order: string) {
  const letter = letters[position]!
  Object.assign(letter, { orderId: order, matchedBy: '' })
  if (letter.isTyped) letter.department = waiting.find(({ id }) => id === order)?.department ?? letter.department
  takeFromOrder(letter)
  checkAgain(letter)
}

publish({ vbTaiDonCho, vbDocLai, vbBo, vbChonSP, vbGoiY, vbNgoai, vbBoDong, vbSL, vbDonVi, vbDon })
