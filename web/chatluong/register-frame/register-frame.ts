// The frame of the laboratory's registers: a list, one open record that is edited as a copy, attached files, saving,
// deleting, and the steps that follow from a new record.
//
//   export const QlclNCC = labRegister<Supplier>({ book: recordBook(SUPPLIERS), pane: 'nccPane', …, list, detail })
import { ask, askToDrop, type Question } from '#components/dialog'
import { whenSent } from '#utils/network'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { redraw, show } from '#components/screens'
import { showToast } from '#components/toast'
import { type Attachment, isSameAttachment } from '#records/attachments'
import type { Declaration } from '#records/declaration'
import type { LabPermission } from '#records/laboratory'
import type { RegisterRecord } from '#records/laboratory-registers'
import { refusal, uploadAttachment } from '#chatluong/frame/attachments'
import { asStoredNow } from '#chatluong/frame/lists'
import { mayInRegister } from '#chatluong/frame/rights'
import { chooseFiles, removeFile } from '#utils/offline/attachments'
import { QlclBuoc } from '#chatluong/next-steps/next-steps'
import { askBeforeLeaving } from '#utils/page/leaving'
import { faultsOf, withoutOld } from '#utils/documents/declared'
import { saySame } from '#utils/together/merge'
import { readNumber } from '#utils/numbers'
import { formCopy, hasTyped, isTyped, opened, type OpenRecord, takeOver } from './open-record'
import { copyOf, DELETED_ELSEWHERE, NumberTaken, type RecordBook, type Stored } from './register-book'

export interface RegisterFiles<Row> {
  /** The record's list of them. */
  field: keyof Row & string
  /** Their folder in the file store, without the record's own: `qlcl/suppliers`. */
  folder: string
  /** Short message after an upload. */
  added: string
  /** Asked before one is removed. */
  removing: string | Question
}

export interface RegisterOptions<Row extends RegisterRecord> {
  book: RecordBook<Row>
  pane: string
  /** What the collection may hold. */
  holds?: Declaration
  /** One of them is enough to write. */
  rights: readonly LabPermission[]
  /** Said to others who want a new record. */
  refusal: string
  create: () => Row
  /** Fields that are no text, for `dat`: months are whole numbers, flags true or false. */
  numbers?: readonly (keyof Row & string)[]
  /** Numbers that are never below 0. */
  counts?: readonly (keyof Row & string)[]
  wholeNumbers?: readonly (keyof Row & string)[]
  flags?: readonly (keyof Row & string)[]
  /** Yes, no, or null while nobody has decided. */
  decisions?: readonly (keyof Row & string)[]
  /** By them somebody approves the record, and has read it as it is by now. */
  approvals?: readonly (keyof Row & string)[]
  /** What is wrong with the record, also when it is saved for a file; asked before anything is written. */
  check: (row: Row, silent: boolean) => string | false | undefined
  saved: (row: Row) => string
  deletion: (row: Row) => { title: string; message: string; note?: string }
  /** Gives a record from earlier years what its form needs. */
  complete?: (row: Row) => void
  /** Is it closed by its signed copy? The server then refuses changes, also those of pages that were opened before. */
  closed?: (row: Partial<Row>) => boolean
  /** A number of its own for each record: others may have taken the proposed one since. */
  number?: { field: keyof Row & string; next: () => string }
  /** Numbers that begin anew each year, for a record that is not stored yet: in December next year's are entered. */
  ofYear?: (row: Row) => Partial<Row>
  /** Why a record may not go: others rest on it, as the server knows. */
  kept?: (row: Row) => Promise<string | false>
  files?: RegisterFiles<Row>
  /** The attached files go with the record. */
  deletesFiles?: boolean
  /** The kind under which the steps after a new record are followed. */
  followed?: (row: Row) => string | undefined
  /** A record counts as new only for the save that itself stores it, not after one that a file has caused. */
  followsOnlyAdding?: boolean
  /** A saved record stays open. */
  staysOpen?: boolean
  list: () => unknown
  detail: (row: Row) => unknown
}

export interface Register<Row extends RegisterRecord> {
  options: RegisterOptions<Row>
  /** null: the list; '': a new record. */
  readonly open: string | null
  readonly row: Row | null
  /** The kind that the list shows; '' for all. */
  readonly filter: string
  may: () => boolean
  loadAll: () => Promise<unknown>
  /** Before a print: reads list and open record again, and says when the server does not answer. */
  renew: () => Promise<void>
  render: () => void
  loc: (kind: string) => void
  mo: (id?: string) => void
  dong: () => void
  /** Closes the record as its button does: asks first when something in it isn't saved. */
  leave: () => Promise<void>
  dat: (field: string, value: unknown) => void
  luu: (silent?: boolean) => Promise<boolean>
  xoa: () => Promise<void>
  taiTep: () => Promise<void>
  xoaTep: (at: number) => Promise<void>
  ds: () => Stored<Row>[]
}

export function labRegister<Row extends RegisterRecord>(options: RegisterOptions<Row>): Register<Row> {
  const { book, files } = options
  let open: OpenRecord<Row> | null = null
  let filter = ''
  let turn: Promise<unknown> = Promise.resolve()

  const view = () => (open ? options.detail(open.row) : options.list())
  const stored = (row: Row) => formCopy(row, options.create(), options.complete)
  askBeforeLeaving(() => !!open && register.may() && hasTyped(open))

  /** Reads the list again, and brings the open form up to date. */
  async function freshen() {
    const current = open
    const isRead = await book.load()
    if (!isRead || !current || open !== current) return isRead
    const now = current.id ? book.byId(current.id) : !hasTyped(current) && options.create()
    if (now) takeOver(current, stored(now))
    redraw()
    return isRead
  }

  /** What others have changed since the record was opened stands in the form now, and is told. */
  async function hasNews(current: OpenRecord<Row>) {
    const fields = Object.keys(options.create()) as (keyof Row)[]
    const said = () => copyOf(Object.fromEntries(fields.map((field) => [field, current.row[field]])))
    const read = said()
    if (!current.id || !(await freshen()) || open !== current || saySame(read, said())) return false
    showToast('Hồ sơ này vừa được sửa trên máy khác. Xem lại rồi bấm lần nữa.', 'warning')
    return true
  }

  /** What to say about a refusal: the record may have been closed, or deleted, since it was opened here. */
  async function whyNot(error: unknown) {
    const { id, row } = open ?? {}
    const elsewhere = !!id && !options.closed?.(row!) && (error as { code?: string }).code
    if (elsewhere === 'not-found') return DELETED_ELSEWHERE
    if (elsewhere === 'permission-denied' && options.closed && (await book.load()))
      if (options.closed(book.byId(id) ?? {}))
        return 'Hồ sơ này đã được khóa bằng bản ký trên máy khác. Mở lại hồ sơ để xem.'
    return reasonOf(error)
  }

  /** Of what was typed here: what stood there before keeps nobody from saving the rest. */
  function impossible(current: OpenRecord<Row>) {
    if (!options.holds) return undefined
    const typed = Object.fromEntries(Object.entries(current.row).filter(([field]) => isTyped(current, field)))
    const fresh = withoutOld(options.holds, typed, (field) => current.shown[field as keyof Row])
    return faultsOf(options.holds, fresh, undefined, current.row).find(({ unlikely }) => !unlikely)?.text
  }

  /** A new record whose number somebody else has got meanwhile takes the next one. */
  async function renumber(added: Row) {
    if (!options.number || !(await book.load())) return
    const { field, next } = options.number
    const taken = added[field]
    if (!book.rows.some((one) => one[field] === taken)) return
    Object.assign(added, { [field]: next() })
    showToast(`Số ${taken} đã có người dùng. Phiếu này mang số ${added[field]}.`, 'warning')
  }

  async function store({ id, row, shown }: OpenRecord<Row>, taken?: unknown) {
    if (!id) await renumber(row)
    const written = copyOf(row)
    const number = options.number && written[options.number.field]
    if (taken && taken === number) throw new Error(`số ${number} đã có người dùng`)
    try {
      return { written, ...(await book.save(written, id ? shown : undefined)) }
    } catch (error) {
      if (error instanceof NumberTaken) return store({ id, row, shown, created: false }, number)
      throw error
    }
  }

  async function save(silent: boolean): Promise<boolean> {
    const current = open
    if (!current) return false
    const { row } = current
    const wrong = options.check(row, silent) || impossible(current)
    if (wrong) {
      showToast(wrong, 'warning')
      return false
    }
    const approves = (field: keyof Row & string) => [row[field]].flat().some(Boolean) && isTyped(current, field)
    if (options.approvals?.some(approves) && (await hasNews(current))) return false
    const adds = !current.id
    let result: Awaited<ReturnType<typeof store>>
    try {
      // Behind the progress the record is closed, with all that would be typed meanwhile.
      result = await (silent || options.staysOpen ? store(current) : withProgress('Đang lưu…', () => store(current)))
    } catch (error) {
      showToast(`Lỗi lưu: ${await whyNot(error)}`, 'error')
      return false
    }
    const { entry, sent, written } = result
    takeOver(current, copyOf(entry), written)
    current.id = entry.id
    current.created ||= adds
    redraw()
    if (silent) return true
    showToast(sent ? options.saved(entry) : `${options.saved(entry)} — trên máy này, sẽ gửi ${whenSent()}`, 'success')
    if (open === current && !options.staysOpen) register.dong()
    const kind = (options.followsOnlyAdding ? adds : current.created) && options.followed?.(entry)
    if (kind) void QlclBuoc.moLoai(kind, entry)
    return true
  }

  const attached = () => ((open?.row as Record<string, unknown> | undefined)?.[files!.field] ?? []) as Attachment[]
  const attach = (list: Attachment[]) => Object.assign(open!.row, { [files!.field]: list })

  const register: Register<Row> = {
    options,
    get open() {
      return open && open.id
    },
    get row() {
      return open && open.row
    },
    get filter() {
      return filter
    },
    may: () => mayInRegister(options.rights),
    loadAll: () => book.load(),
    renew: () => asStoredNow({ load: freshen }),
    render() {
      show(options.pane, view)
    },
    loc(kind) {
      filter = kind
      redraw()
    },
    mo(id) {
      const entry = book.byId(id)
      if (id && !entry) return showToast('Không tìm thấy', 'error')
      if (!id && !register.may()) return showToast(options.refusal, 'error')
      // Numbers, and what a record takes over from the last one, come from the list.
      if (!id && book.problem && !book.rows.length)
        return showToast('Chưa đọc được danh sách từ máy chủ. Bấm "Thử lại" rồi mới thêm.', 'error')
      open = opened(entry ? stored(entry) : options.create(), entry?.id)
      register.render()
      redraw()
      void freshen()
    },
    dong() {
      open = null
      redraw()
    },
    async leave() {
      const current = open
      if (!current) return
      if (hasTyped(current) && register.may() && !(await askToDrop())) return
      if (open === current) register.dong()
    },
    dat(field, value) {
      if (!open) return
      const is = (fields?: readonly string[]) => fields?.includes(field)
      let next = value
      const isYes = value === true || value === 'true'
      if (is(options.flags)) next = isYes
      else if (is(options.decisions)) next = value === '' || value == null ? null : isYes
      else if (is(options.numbers)) next = readNumber(value)
      else if (is(options.counts)) next = (readNumber(value) ?? -1) < 0 ? null : readNumber(value)
      else if (is(options.wholeNumbers)) {
        const number = readNumber(value)
        next = number === null ? null : Math.trunc(number)
      }
      Object.assign(open.row, { [field]: next })
      if (field === 'nam' && next && !open.id) Object.assign(open.row, options.ofYear?.(open.row))
      redraw()
    },
    /** One save after the other: a second press finds the record stored, and nothing is added twice. */
    luu(silent = false) {
      const mine = turn.then(() => save(silent))
      turn = mine
      return mine
    },
    async xoa() {
      const current = open
      if (!current?.id) return
      const reason = options.closed?.(current.row)
        ? 'Hồ sơ đã khóa bằng bản ký: gỡ bản ký ra rồi mới xóa được'
        : await options.kept?.(current.row)
      if (reason) return showToast(reason, 'warning')
      const { title, message, note } = options.deletion(current.row)
      const sure = await ask({ title, text: [message, note].filter(Boolean).join('\n\n'), yes: 'Xóa', danger: true })
      if (!sure) return
      try {
        await book.remove(current.id)
      } catch (error) {
        return showToast(`Lỗi: ${await whyNot(error)}`, 'error')
      }
      if (options.deletesFiles) await Promise.all(attached().map(({ duong }) => removeFile(duong)))
      showToast('Đã xóa', 'info')
      if (open === current) register.dong()
    },
    async taiTep() {
      const current = open
      if (!files || !current) return
      const wrong = !current.id && options.check(current.row, true)
      if (wrong) return showToast(wrong, 'warning')
      // Browsers open the picker only right after the press: a new record is stored when the file is there.
      const [file] = await chooseFiles()
      if (!file || open !== current) return
      if (refusal(file)) return showToast(refusal(file), 'error')
      if ((!current.id && !(await register.luu(true))) || open !== current) return
      let entry: Attachment
      try {
        entry = await uploadAttachment(`${files.folder}/${current.id}`, file)
      } catch (error) {
        return showToast(`Lỗi tải tệp: ${reasonOf(error)}`, 'error')
      }
      if (open !== current) {
        await removeFile(entry.duong) // the record was left meanwhile
        return showToast('Hồ sơ đã đóng trước khi tệp tải xong: tệp chưa được đính kèm', 'warning')
      }
      attach([...attached(), entry])
      redraw()
      if (await register.luu(true)) showToast(files.added, 'success')
    },
    async xoaTep(at) {
      const entry = files && attached()[at]
      if (!entry) return
      const { removing } = files
      const plain = { title: removing, text: entry.ten, yes: 'Xóa', danger: true }
      if (!(await ask(typeof removing === 'string' ? plain : removing))) return
      attach(attached().filter((one) => !isSameAttachment(one, entry)))
      redraw()
      // The file goes last: a record must not name one that is gone.
      if (await register.luu(true)) await removeFile(entry.duong)
    },
    ds: () => book.rows,
  }
  return register
}
