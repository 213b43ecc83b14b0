// The frame of the laboratory's registers: a list, one open record that is edited as a copy, attached files, saving,
// deleting, and the steps that follow from a new record.
//
//   export const QlclNCC = labRegister<Supplier>({ book: recordBook(SUPPLIERS), pane: 'nccPane', …, list, detail })
import { ask, askToDrop, type Question } from '#components/dialog'
import { whenSent } from '#utils/line'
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
import { copyOf, DELETED, NumberTaken, type RecordBook, type Stored } from './register-book'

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

/** Without what is empty: a form may add an empty list to an older record. */
const content = (record: unknown) =>
  JSON.stringify(record, (_key, value) =>
    value === '' || value === null || (typeof value === 'object' && !Object.keys(value).length) ? undefined : value,
  )

export function labRegister<Row extends RegisterRecord>(options: RegisterOptions<Row>): Register<Row> {
  const { book, files } = options
  let open: string | null = null
  let row: Row | null = null
  /** The record as it was opened or last saved. */
  let before: Row | undefined
  /** What stood in the form then. */
  let unchanged: Row | undefined
  /** It came into being since it was opened. */
  let created = false
  let filter = ''
  let turn: Promise<unknown> = Promise.resolve()

  /** What to say about a refusal: the record may have been closed, or deleted, since it was opened here. */
  async function whyNot(error: unknown) {
    const elsewhere = !!open && !options.closed?.(row ?? {}) && (error as { code?: string }).code
    if (elsewhere === 'not-found') return DELETED
    if (elsewhere === 'permission-denied' && options.closed && (await book.load()))
      if (options.closed(book.byId(open) ?? {}))
        return 'Hồ sơ này đã được khóa bằng bản ký trên máy khác. Mở lại hồ sơ để xem.'
    // With what others have made of it, it may lack something now.
    if (elsewhere === 'permission-denied' && (await freshen()) && row)
      return options.check(row, true) || reasonOf(error)
    return reasonOf(error)
  }

  const view = () => (row ? options.detail(row) : options.list())
  const attached = () => ((row as Record<string, unknown> | null)?.[files!.field] ?? []) as Attachment[]
  const attach = (list: Attachment[]) => Object.assign(row!, { [files!.field]: list })

  /** A copy for the form. Records from earlier years lack some of the texts and lists that forms rest on. */
  function formOf(stored: Row) {
    const copy = copyOf(stored)
    const emptyOf = (first: unknown) => (Array.isArray(first) ? [] : typeof first === 'string' ? '' : null)
    for (const [field, first] of Object.entries(options.create()) as [keyof Row, unknown][])
      copy[field] ??= emptyOf(first) as never
    options.complete?.(copy)
    return copy
  }

  const isTyped = (field: string) => content(row?.[field as keyof Row]) !== content(unchanged?.[field as keyof Row])
  const hasTyped = () => Object.keys({ ...unchanged, ...row }).some(isTyped)
  askBeforeLeaving(() => !!row && register.may() && hasTyped())

  /** What others have stored since the page read the list goes into the open form, but not over what was typed there. */
  async function freshen() {
    const current = row
    const isRead = await book.load()
    if (!isRead || !current || row !== current) return isRead
    const stored = open ? book.byId(open) : !hasTyped() && options.create()
    if (!stored) return isRead
    const now = formOf(stored)
    for (const field of Object.keys({ ...current, ...now }) as (keyof Row & string)[]) {
      if (isTyped(field) || content(current[field]) === content(now[field])) continue
      current[field] = now[field]
      for (const shown of [before, unchanged]) if (shown) shown[field] = copyOf({ value: now[field] }).value
    }
    redraw()
    return isRead
  }

  /** What others have changed since the record was opened stands in the form now, and is told. */
  async function hasNews() {
    const current = row
    const fields = Object.keys(options.create()) as (keyof Row)[]
    const said = () => copyOf(Object.fromEntries(fields.map((field) => [field, current?.[field]])))
    const read = said()
    if (!open || !(await freshen()) || row !== current || saySame(read, said())) return false
    showToast('Hồ sơ này vừa được sửa trên máy khác. Xem lại rồi bấm lần nữa.', 'warning')
    return true
  }

  /** Of what was typed here: what stood there before keeps nobody from saving the rest. */
  function impossible(current: Row) {
    const typed = Object.fromEntries(Object.entries(current).filter(([field]) => isTyped(field)))
    if (!options.holds) return undefined
    const fresh = withoutOld(options.holds, typed, (field) => unchanged?.[field as keyof Row])
    return faultsOf(options.holds, fresh, undefined, current).find(({ unlikely }) => !unlikely)?.text
  }

  async function renumber(added: Row) {
    if (!options.number || !(await book.load())) return
    const { field, next } = options.number
    const taken = added[field]
    if (!book.rows.some((one) => one[field] === taken)) return
    Object.assign(added, { [field]: next() })
    showToast(`Số ${taken} đã có người dùng. Phiếu này mang số ${added[field]}.`, 'warning')
  }

  async function save(silent: boolean): Promise<boolean> {
    const current = row
    if (!current) return false
    const wrong = options.check(current, silent) || impossible(current)
    if (wrong) {
      showToast(wrong, 'warning')
      return false
    }
    const approves = (field: keyof Row & string) => [current[field]].flat().some(Boolean) && isTyped(field)
    if (options.approvals?.some(approves) && (await hasNews())) return false
    const adds = !open
    let written: Row
    let result: Awaited<ReturnType<typeof book.save>> | undefined
    let taken: unknown
    do {
      if (adds) await renumber(current)
      written = copyOf(current)
      const number = options.number && written[options.number.field]
      if (taken && taken === number) {
        showToast(`Lỗi lưu: số ${number} đã có người dùng`, 'error')
        return false
      }
      try {
        const store = () => book.save(written, before)
        // Then the record is closed, with all that would be typed meanwhile.
        result = await (silent || options.staysOpen ? store() : withProgress('Đang lưu…', store))
      } catch (error) {
        if (error instanceof NumberTaken) {
          taken = number
          continue
        }
        showToast(`Lỗi lưu: ${await whyNot(error)}`, 'error')
        return false
      }
    } while (!result)
    const { entry, sent } = result
    if (row === current) {
      open = entry.id
      before = { ...written, id: entry.id }
      // With what others have made of it meanwhile; what was typed during the save stays.
      for (const field of Object.keys(written) as (keyof Row)[])
        if (content(current[field]) === content(written[field])) {
          const stored = () => copyOf({ value: entry[field] }).value
          current[field] = stored()
          before[field] = stored()
        }
      current.id = entry.id
      unchanged = copyOf(before)
      created ||= adds
    }
    redraw()
    if (silent) return true
    showToast(sent ? options.saved(entry) : `${options.saved(entry)} — trên máy này, sẽ gửi ${whenSent()}`)
    const isNew = options.followsOnlyAdding ? adds : created
    if (row === current && !options.staysOpen) register.dong()
    const kind = isNew && options.followed?.(entry)
    if (kind) void QlclBuoc.moLoai(kind, entry)
    return true
  }

  const register: Register<Row> = {
    options,
    get open() {
      return open
    },
    get row() {
      return row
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
      created = false
      open = entry?.id ?? ''
      row = entry ? formOf(entry) : options.create()
      before = entry && copyOf(row)
      unchanged = copyOf(row)
      register.render()
      redraw()
      void freshen()
    },
    dong() {
      open = row = null
      before = undefined
      redraw()
    },
    async leave() {
      const current = row
      if (!current) return
      if (hasTyped() && register.may() && !(await askToDrop())) return
      if (row === current) register.dong()
    },
    dat(field, value) {
      if (!row) return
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
      Object.assign(row, { [field]: next })
      if (field === 'nam' && next && !open) Object.assign(row, options.ofYear?.(row))
      redraw()
    },
    /** One save after the other: a second press finds the record stored, and nothing is added twice. */
    luu(silent = false) {
      const mine = turn.then(() => save(silent))
      turn = mine
      return mine
    },
    async xoa() {
      const current = row
      if (!current || !open) return
      const reason = options.closed?.(current)
        ? 'Hồ sơ đã khóa bằng bản ký: gỡ bản ký ra rồi mới xóa được'
        : await options.kept?.(current)
      if (reason) return showToast(reason, 'warning')
      const { title, message, note } = options.deletion(current)
      const sure = await ask({ title, text: [message, note].filter(Boolean).join('\n\n'), yes: 'Xóa', danger: true })
      if (!sure) return
      try {
        await book.remove(open)
      } catch (error) {
        return showToast(`Lỗi: ${await whyNot(error)}`, 'error')
      }
      if (options.deletesFiles) await Promise.all(attached().map(({ duong }) => removeFile(duong)))
      showToast('Đã xóa', 'info')
      if (row === current) register.dong()
    },
    async taiTep() {
      const current = row
      if (!files || !current) return
      const wrong = !open && options.check(current, true)
      if (wrong) return showToast(wrong, 'warning')
      // Browsers open the picker only right after the press: a new record is stored when the file is there.
      const [file] = await chooseFiles()
      if (!file || row !== current) return
      if (refusal(file)) return showToast(refusal(file), 'error')
      if ((!open && !(await register.luu(true))) || row !== current) return
      let entry: Attachment
      try {
        entry = await uploadAttachment(`${files.folder}/${open}`, file)
      } catch (error) {
        return showToast(`Lỗi tải tệp: ${reasonOf(error)}`, 'error')
      }
      if (row !== current) {
        await removeFile(entry.duong) // the record was left meanwhile
        return showToast('Hồ sơ đã đóng trước khi tệp tải xong: tệp chưa được đính kèm', 'warning')
      }
      attach([...attached(), entry])
      redraw()
      if (await register.luu(true)) showToast(files.added)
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
