// Garden alerts: reporting, giving them to somebody, the report of the result, its approval.
import { ALERTS, type AlertEntry, type Assignee, type GardenAlert, OPEN_STATUSES } from '#records/alerts'
import { nameOfPerson, type Personnel } from '#records/personnel'
import { unitIdByName } from '#sanluong/core/names'
import {
  answered,
  collection,
  db,
  deleteField,
  doc,
  getDocs,
  limit,
  orderBy,
  query,
  runTransaction,
  serverTimestamp,
  where,
  writeBatch,
} from '#utils/db'
import { instantOf, showDay, thisMoment, today } from '#utils/dates'
import { newCode } from '#utils/codes'
import { photoPath, shrinkPicture, uploadPhoto } from '#utils/offline/evidence'
import { whenSent } from '#utils/network'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { notify } from '#utils/notify'
import { isWaiting, type Picture } from '#utils/offline/outbox'
import { alertEntry, forgetAlertRouting, ifGiven, type AlertReport } from './alert-entry'
import {
  AUTOMATIC_ALERT_KINDS,
  alertHolder,
  isAlertLate,
  alertKind,
  ALERT_KINDS,
  mayTakeStep,
  ALERT_STATUSES,
  type AlertStep,
} from './core/alert-rules'
import { myTeams, myPoints } from '#sanluong/rights'
import { rightNow } from '#utils/server/server-clock'

/**
 * The id is set after the stored fields are spread, so the document's own id wins over a field of
 * that name.
 */
export type Alert = GardenAlert & { id: string }
interface Head {
  toId: string
  name: string
}
/**
 * Only `lotId` and `type` are required, and `create` also refuses them when empty. A missing
 * `lotName` becomes the lot id.
 */
export interface NewAlert {
  lotId: string
  lotName?: string
  team?: string
  doiId?: string
  toId?: string
  type: string
  note?: string
  photo?: Picture
}
/**
 * With `exec` only `executor`, `due` and `note` are read. Otherwise `primary` wins over `toId` and
 * `assigneeName`, and `executor` is ignored.
 */
export interface AssignChoice {
  /** `exec`: the primary head chooses who does the work; else level 1. */
  mode?: 'tp' | 'exec'
  team?: string
  /**
   * Without a `toId`, a name equal to the current holder's keeps that holder's id; another name is
   * stored with an empty id.
   */
  assigneeName?: string
  toId?: string
  primary?: Head
  coops?: Head[]
  executor?: Head
  /**
   * Left out, it keeps the stored date in `exec` mode but clears it at level 1. An empty text
   * clears it in both.
   */
  due?: string
  note?: string
}

const PHOTOS = 'sanluong/canhbao'
/** Another list after each change: others keep what they have made of it. */
let open: Alert[] = []
/** An empty list says nothing before the alerts were read. */
let loaded = false
/**
 * Open alerts per lot, unsent ones included. `list` rebuilds it together with `open`, so the two
 * must not be changed separately.
 */
let byLot: Record<string, number> = {}
let currentUser: () => (Personnel & { id?: string }) | null | undefined = () => me.record
let changed = () => {}

/**
 * Asked anew at each use, so a change of the signed-in person takes effect at once. The id is
 * empty when nobody is signed in, and then no step is allowed.
 */
const author = () => ({ id: currentUser()?.id ?? '', name: nameOfPerson(currentUser()) })
const alertRef = (id: string) => doc(db, ALERTS, id)
const entries = (id: string) => collection(db, ALERTS, id, 'comments')
const entry = (kind: AlertEntry['kind'], text: string, imageUrl = '') => ({
  kind,
  text,
  imageUrl,
  by: author().id,
  byName: author().name,
  at: serverTimestamp(),
})

const NO_PHOTO = 'Chưa gửi được ảnh. Nội dung vẫn được lưu, hãy gửi lại ảnh ở phần bình luận.'

/** Never stops a step: the alert matters more than its photo. */
async function photo(file: File | null | undefined, key: string, prefix = '') {
  if (!file) return ''
  try {
    return await uploadPhoto(PHOTOS, key, file, prefix)
  } catch (error) {
    console.warn('[alerts]', error)
    notify(NO_PHOTO, 'warning')
    return ''
  }
}

/**
 * An alert without a usable time counts as changed just now and so sorts to the top.
 */
const activity = ({ updatedAt, createdAt }: Alert) => instantOf(updatedAt ?? createdAt)?.getTime() ?? rightNow()

/** Reported here, and not sent yet. */
const asAlert = ({ photos: _photos, at, ...report }: AlertReport): Alert => ({
  ...report,
  status: 'active',
  createdAt: at,
})

/**
 * Only what the server returned last. Kept apart from `open`, so that `list` can add the waiting
 * reports again without another read.
 */
let stored: Alert[] = []
/**
 * A failed read is logged and not thrown: `stored` and `loaded` stay as they were, and the list is
 * still rebuilt with what waits on the device.
 */
async function load(): Promise<Alert[]> {
  try {
    const found = answered(await getDocs(query(collection(db, ALERTS), where('status', 'in', [...OPEN_STATUSES]))))
    loaded = true
    // A server time that is not confirmed yet would read as null; the estimate gives it a value to
    // sort by.
    const read = found.docs.map((one) => ({
      ...(one.data({ serverTimestamps: 'estimate' }) as GardenAlert),
      id: one.id,
    }))
    stored = read.sort((one, other) => activity(other) - activity(one))
  } catch (error) {
    console.warn('[alerts]', error) // what was there before still holds
  }
  return list()
}

/** What was read last, and what waits on this device. */
async function list(): Promise<Alert[]> {
  // A report can be on the server and still in the queue for a moment. The stored one wins, so the
  // alert is neither shown nor counted twice.
  const unsent = (await alertEntry.waiting()).filter(({ id }) => !stored.some((one) => one.id === id))
  open = [...unsent.map(asAlert), ...stored]
  byLot = {}
  for (const { lotId } of open) byLot[lotId] = (byLot[lotId] ?? 0) + 1
  return open
}

/**
 * The order matters: `changed` tells the page to draw, and it must find the new list in
 * `getActive`.
 */
async function afterChange() {
  await load()
  changed()
}
// Reads again only if the alerts were read before and something left the queue, whether accepted
// or refused.
onChanged('outbox', ({ arrived, refused }) => loaded && arrived + refused > 0 && void afterChange())

/** Fails where they cannot be read. */
async function loadResolved(most = 100): Promise<Alert[]> {
  // Ordering by `resolvedAt` leaves out documents without that field, so `approve` has to write
  // it. The result is returned only and does not touch `open`.
  const resolved = query(
    collection(db, ALERTS),
    where('status', '==', 'resolved'),
    orderBy('resolvedAt', 'desc'),
    limit(most),
  )
  const { docs } = answered(await getDocs(resolved))
  return docs.map((one) => ({ ...(one.data() as GardenAlert), id: one.id }))
}

/** For the form, which keeps it over a reload. */
export const alertPhoto = async (lotId: string, file: Blob): Promise<Picture> => ({
  path: photoPath(PHOTOS, lotId || 'lo'),
  picture: await shrinkPicture(file).catch(() => file),
})

/** On the device first, with its photo; without a network both are sent later. */
async function create({ lotId, lotName, team = '', doiId = '', toId = '', type, note = '', photo }: NewAlert) {
  // Both checks come before anything is saved, so a refused report leaves nothing in the queue.
  if (!lotId) throw new Error('Thiếu lô')
  if (!type) throw new Error('Chọn loại cảnh báo')
  const { id: createdBy, name: createdByName } = author()
  const place = { lotId, lotName: lotName || lotId, team, doiId, toId }
  // The id is made on the device. The caller gets it even before the report is sent, and a second
  // attempt below is the same alert, not a new one.
  const report: AlertReport = { id: newCode(), at: now(), ...place, alertType: type, note, createdBy, createdByName }
  const title = `Cảnh báo ${alertKind(type).n.toLowerCase()} · lô ${lotId}`
  const arrived = await alertEntry
    .save(report, { title, says: [note], photos: photo ? [photo] : [] })
    .catch((error: unknown) => {
      // Without a photo there is nothing left to drop, so the failure goes to the caller.
      if (!photo) throw error
      // The alert matters more than its photo.
      console.warn('[alerts]', error)
      notify(NO_PHOTO, 'warning')
      return alertEntry.save(report, { title, says: [note] })
    })
  if (arrived) {
    notify('Đã gửi cảnh báo.', 'success')
    await afterChange()
  } else {
    notify(`Chưa gửi được: cảnh báo được lưu trên máy và sẽ tự gửi ${whenSent()}.`, 'warning')
    // The report just saved is added from the queue to what was read last.
    await list() // nobody waits for the network once more
    changed()
  }
  return report.id
}

/** Reads the alert again, asks whether the step is still to be taken, and writes it with its log entry. */
async function take(
  id: string,
  step: AlertStep,
  text: string,
  fields: object | ((alert: GardenAlert) => object),
  imageUrl = '',
) {
  // The check runs inside the transaction. If somebody changes the alert meanwhile, the
  // transaction runs again with the new state, so two people cannot both take a step that only one
  // state allows. The function may therefore run more than once and must do nothing but read and
  // write through `transaction`.
  await runTransaction(db, async (transaction) => {
    const alert = (await transaction.get(alertRef(id))).data() as GardenAlert | undefined
    if (!alert) throw new Error('Không tìm thấy cảnh báo')
    if (!mayTakeNow(step, alert))
      throw new Error(
        alert.status === 'resolved'
          ? 'Cảnh báo đã hoàn thành'
          : 'Bạn không có quyền làm bước này, hoặc người khác vừa xử lý cảnh báo',
      )
    // `fields` may be a function of the alert just read, for steps whose values depend on its
    // present state.
    transaction.update(alertRef(id), {
      ...(typeof fields === 'function' ? fields(alert) : fields),
      updatedAt: serverTimestamp(),
    })
    // A new document with a generated id. It is written together with the update or not at all, so
    // the log matches the steps taken.
    transaction.set(doc(entries(id)), entry(step, text, imageUrl))
  })
  await afterChange()
}

/** May the signed-in person take this step now? */
export function mayTakeNow(step: AlertStep, alert: GardenAlert) {
  // The unit's id decides; only an alert without `doiId` is matched by its team name. Being in
  // charge of the collection point is enough too.
  const inCharge =
    myTeams().includes(alert.doiId || unitIdByName(alert.team ?? '')) || myPoints().includes(alert.toId ?? '')
  // The rules in `mayTakeStep` are not enough by themselves: `me.writes` must hold as well.
  return me.writes && mayTakeStep(step, alert, { id: author().id, person: me.record, inCharge })
}

const now = () => thisMoment().toISOString()
/**
 * The time is ISO text from `thisMoment`, unlike the alert's own `assignedAt`, which the server
 * sets.
 */
const assignment = ({ toId, name }: Head) => ({
  assignedToId: toId,
  assignedToName: name,
  assignedAt: now(),
  assignedBy: author().id,
})

async function assign(id: string, choice: AssignChoice) {
  const { mode, team = '', assigneeName = '', toId = '', primary, coops = [], executor, due, note = '' } = choice
  // Leaves the status alone. Without an executor the stored one is removed, and an empty note does
  // not overwrite the earlier `execNote`.
  if (mode === 'exec')
    return take(id, 'assign_exec', `Giao nhân viên thực hiện${ifGiven(': ', executor?.name)}${ifGiven(' — ', note)}`, {
      executor: executor ? assignment(executor) : deleteField(),
      ...(due !== undefined && { dueDate: due }),
      ...(note && { execNote: note }),
    })
  // Cooperating heads without an account id are dropped, from the log text as well as from the
  // stored list.
  const heads = coops.filter((head) => head.toId)
  const text = [
    'Giao việc',
    ifGiven(' cho ', primary?.name || assigneeName),
    ifGiven(' (', team, ')'),
    ifGiven(' · hạn ', due && showDay(due)),
    ifGiven(' · phối hợp: ', heads.map(({ name }) => name).join(', ')),
  ].join('')
  const { id: assignedBy, name: assignedByName } = author()
  // A function, because the id to keep and the fate of the executor depend on who holds the alert
  // when the transaction reads it.
  return take(id, 'assign', text, (alert) => {
    const before = alertHolder(alert)
    // A name that was left as it stood is the same person.
    const same = assigneeName === before.assignedToName ? before.assignedToId : ''
    // Say "Tâm" is stored with the id `tam`. The choice "Tâm" without `toId` gives `tam`; "Lê"
    // without `toId` gives an empty id, and the executor is removed.
    const next = primary ?? { toId: toId || same, name: assigneeName }
    return {
      status: 'assigned',
      assignedTeam: team,
      dueDate: due ?? '',
      assignNote: note,
      assignedAt: serverTimestamp(),
      assignedBy,
      assignedByName,
      assignedToId: next.toId,
      assignedToName: next.name,
      primaryAssignment: primary ? assignment(primary) : deleteField(),
      cooperations: heads.map(({ toId: assignedToId, name: assignedToName }): Assignee => ({
        assignedToId,
        assignedToName,
      })),
      // A new head chooses anew who does the work.
      ...(before.assignedToId !== next.toId && { executor: deleteField() }),
    }
  })
}

/** Who took a step, and when: `approvedBy`, `approvedByName`, `approvedAt`. */
const stamp = (step: string) => ({
  [`${step}By`]: author().id,
  [`${step}ByName`]: author().name,
  [`${step}At`]: serverTimestamp(),
})

export const SanluongAlerts = {
  init(context: { getCurrentUser?: typeof currentUser; onChange?: () => void }) {
    // Whatever is left out keeps its earlier value, so a second `init` may replace just one of the
    // two.
    currentUser = context.getCurrentUser ?? currentUser
    changed = context.onChange ?? changed
  },
  load,
  /** The open alerts, newest change first. */
  getActive: () => open,
  /** Have the open alerts been read? */
  isLoaded: () => loaded,
  countOf: (lot: string) => byLot[lot] ?? 0,
  loadResolved,
  types: () => ALERT_KINDS,
  autoTypes: () => AUTOMATIC_ALERT_KINDS,
  typeOf: alertKind,
  // An unknown or missing status is shown like `active`, so callers need not handle undefined.
  statusOf: (status: string | undefined) =>
    ALERT_STATUSES[status as keyof typeof ALERT_STATUSES] ?? ALERT_STATUSES.active,
  isOverdue: (alert: Pick<GardenAlert, 'status' | 'dueDate'>) => isAlertLate(alert, today()),
  create,
  assign,
  // The photo goes up before the transaction, so a rerun does not upload it again. If the upload
  // fails, the report goes on without it and the stored `handleImageUrl` is left as it was.
  async submitReview(id: string, { note = '', file }: { note?: string; file?: File | null }) {
    const handleImageUrl = await photo(file, id, 'xl_')
    const text = `Báo hoàn tất xử lý, chờ duyệt${ifGiven(': ', note)}`
    const fields = {
      status: 'pending',
      handleNote: note,
      ...stamp('handled'),
      ...(handleImageUrl && { handleImageUrl }),
    }
    await take(id, 'submit', text, fields, handleImageUrl)
  },
  /** `shown`: the result that was looked at. It may have been sent back and reported anew since. */
  approve: (id: string, shown?: GardenAlert) =>
    take(id, 'approve', 'DUYỆT hoàn thành', (alert) => {
      // Compares the stored result with the one on the approver's screen. If "Đã dọn" was looked
      // at and the note is empty by now, the approval stops. Without `shown` nothing is compared.
      const isOther = (['handleNote', 'handleImageUrl'] as const).some((name) => alert[name] !== shown?.[name])
      if (shown && isOther) throw new Error('Kết quả xử lý vừa được báo lại. Xem rồi hãy duyệt.')
      // Both stamps are needed: `approvedBy` is what the step rules check, `resolvedAt` is what
      // `loadResolved` sorts by.
      return { status: 'resolved', ...stamp('approved'), ...stamp('resolved') }
    }),
  // From `inprogress` the work can be reported again, since `submit` is barred only while a result
  // is pending or the alert is resolved.
  reject: (id: string, reason = '') =>
    take(id, 'reject', `TỪ CHỐI, làm lại${ifGiven(': ', reason)}`, {
      status: 'inprogress',
      rejectReason: reason,
      ...stamp('rejected'),
    }),

  async addComment(id: string, { text = '', file }: { text?: string; file?: File | null }) {
    // A waiting alert has no document on the server yet, and the update in the batch below needs
    // one.
    if (isWaiting(id)) throw new Error('Cảnh báo này còn chờ gửi: có mạng rồi hãy bình luận.')
    const comment = entry('comment', text, await photo(file, id, 'cmt_'))
    // Does not pass through `take`, so somebody without any step may comment too. The new
    // `updatedAt` moves the alert up at the next `load`; this method does not reload the list
    // itself.
    const batch = writeBatch(db)
    batch.set(doc(entries(id)), comment)
    batch.update(alertRef(id), { updatedAt: serverTimestamp() })
    await batch.commit()
    // `at` in the returned comment is still the server's placeholder, not a time to show.
    return comment
  },
  /** Fails where they cannot be read. */
  async loadComments(id: string): Promise<(AlertEntry & { id: string })[]> {
    const { docs } = answered(await getDocs(query(entries(id), orderBy('at'))))
    return docs.map((one) => ({ ...(one.data({ serverTimestamps: 'estimate' }) as AlertEntry), id: one.id }))
  },
  forgetRouting: forgetAlertRouting,
}

publish({ SanluongAlerts })
