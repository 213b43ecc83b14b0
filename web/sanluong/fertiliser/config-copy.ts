// The copy of a year's configuration that somebody edits, and how it is stored.
import { showAlert, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { FERTILISER_CONFIG, type YearConfig } from '#records/fertiliser'
import { db, doc, getDoc, runTransaction, type Transaction } from '#utils/db'
import { showNumber } from '#utils/numbers'
import { fertiliserPrices, chinhThuc, addAmounts } from './calculations'
import {
  configChanges,
  linesWithGaps,
  checkedConfig,
  emptyConfig,
  estimateText,
  filledLines,
  mergedConfig,
  readMethods,
  readEstimates,
} from './config'
import { HE_SO_MD, PP_MD, FERTILISER_LETTERS } from './constants'
import {
  isWriteBlocked,
  addHistory,
  SanluongBonPhan,
  stamp,
  teamCodes,
  typingChecks,
  undisturbed,
  programme,
} from './programme'

export interface ConfigCopy {
  nam: number
  /** What the screen began with. */
  from: YearConfig | null
  config: YearConfig
  /**
   * Kept as typed, so that half-written lines survive a redraw; they are parsed only in `written`,
   * when saving.
   */
  texts: Record<'estimates' | 'canCu' | 'noiNhan' | 'ky' | 'methods', string>
  /** Taken over from the year before, and not saved yet. */
  _chuaLuu?: boolean
  /** What was read when it began. */
  read: YearConfig | null
  /**
   * Set by the first edit. From then on `workingCopy` keeps this copy even if the stored
   * configuration is replaced.
   */
  touched?: boolean
}
/** By year: who types next year's doses looks at this year's in between. */
const copies = new Map<number, ConfigCopy>()
/**
 * Through JSON, so nested lists are copied too, while fields that are undefined disappear.
 */
const clone = <Value>(value: Value) => JSON.parse(JSON.stringify(value)) as Value

/**
 * Both `from` and `config` are cloned: edits change `config` in place and must reach neither the
 * comparison base nor `programme.cfg`. `more` comes last and may override what is set here.
 */
function begin(from: YearConfig | null, config: YearConfig, more: Partial<ConfigCopy> = {}): ConfigCopy {
  const { vanBan = {}, ppList = PP_MD, duToanHa } = config
  return {
    nam: programme.nam,
    from: from && clone(from),
    config: { ...emptyConfig(programme.nam), ...clone(config), nam: programme.nam },
    texts: {
      estimates: estimateText(duToanHa),
      canCu: (vanBan.canCu ?? []).join('\n'),
      noiNhan: (vanBan.noiNhan ?? []).join('\n'),
      ky: (vanBan.ky ?? []).join('\n'),
      methods: ppList.join('; '),
    },
    read: programme.cfg,
    ...more,
  }
}
// Copies of all years count, also of one that isn't on the screen now.
typingChecks.push(() => [...copies.values()].some(({ touched }) => touched))
/** Follows the year that is shown, but not over what somebody types. */
export function workingCopy(): ConfigCopy {
  const known = copies.get(programme.nam)
  // `read` is compared by identity: as soon as `programme.cfg` is another object, an untouched
  // copy is begun anew from it.
  if (known && (known.touched || known.read === programme.cfg)) return known
  const copy = begin(programme.cfg, programme.cfg ?? emptyConfig(programme.nam))
  copies.set(programme.nam, copy)
  return copy
}
/**
 * `change` alters the copy's configuration in place, and its result is ignored. If it throws, the
 * copy isn't marked as touched.
 */
export function editConfig(change: (config: YearConfig) => unknown) {
  const copy = workingCopy()
  change(copy.config)
  copy.touched = true
  redraw()
}

// ---- saving

/** What is stored of a copy. Throws what people read. */
const written = ({ config, texts }: ConfigCopy): YearConfig => ({
  ...checkedConfig(config, teamCodes()),
  duToanHa: readEstimates(texts.estimates),
  vanBan: { canCu: filledLines(texts.canCu), noiNhan: filledLines(texts.noiNhan), ky: linesWithGaps(texts.ky) },
  ppList: readMethods(texts.methods),
  donGia: [...fertiliserPrices(config)],
})
/** The same of what the screen began with: a default that nobody touched goes over nothing that others have stored. */
function untouched(from: YearConfig | null) {
  // Goes through the same checks and defaults as the typed copy, so that filled-in values are
  // equal on both sides and don't pass for edits in the merge. Where the checks refuse it, the
  // plain one has to do.
  try {
    return written(begin(from, from ?? emptyConfig(programme.nam)))
  } catch {
    return from
  }
}

/** Handed-in and approved plans of which new doses change the quantities: their teams count on these. */
const changedPlans = (old: YearConfig | null, now: YearConfig) =>
  Object.values(programme.states).flatMap(({ doi, trangThai }) => {
    // Teams in state 'lap' get no plans here, so both sums are zero and they yield no change.
    const own = trangThai === 'lap' ? [] : programme.plans.filter((plan) => plan.doi === doi)
    const kg = (config: YearConfig | null) =>
      own.reduce((sum, plan) => addAmounts(sum, chinhThuc(config, plan).ofYear), [0, 0, 0, 0] as readonly number[])
    const [before, after] = [kg(old), kg(now)]
    // Only kinds whose sums differ are named, on both sides alike: 1000 and 500 kg becoming 1200
    // and 500 name the first kind alone.
    const [tu, den] = [before, after].map((all) =>
      FERTILISER_LETTERS.flatMap((name, kind) =>
        before[kind] === after[kind] ? [] : `${name} ${showNumber(all[kind]!, 0)}`,
      ).join(' · '),
    ) as [string, string]
    return tu === den ? [] : [{ doi, k: 'Lượng phân cả năm (kg)', tu, den }]
  })

export async function luuDL() {
  if (isWriteBlocked() || !me.may('garden.manage')) return
  let mine: YearConfig
  try {
    // Unreadable input throws here, before anything is asked or stored, and the copy stays for
    // correction.
    mine = written(workingCopy())
  } catch (error) {
    return showAlert(reasonOf(error))
  }
  const { from, _chuaLuu } = workingCopy()
  const before = untouched(from)
  // Reckoned from the configuration at hand, just for the question; the history entries are
  // reckoned again inside the transaction.
  const moved = changedPlans(programme.cfg, mine)
  if (
    moved.length &&
    !(await showConfirm(
      `Định lượng mới làm đổi lượng phân của kế hoạch đã gửi / đã duyệt:${moved.map(({ doi, tu, den }) => `\n• Đội ${doi}: ${tu} → ${den} kg`).join('')}\n\nVẫn lưu? Lịch sử của các đội này sẽ ghi lại.`,
    ))
  )
    return
  const place = doc(db, FERTILISER_CONFIG, String(programme.nam))
  try {
    let saved = mine
    // Firestore may run this again when the document changes meanwhile. Everything is therefore
    // derived from what this run reads, and reading comes before the writes, as transactions
    // demand.
    const store = async (transaction: Transaction) => {
      const found = await transaction.get(place)
      const stored = found.exists() ? (found.data() as YearConfig) : null
      // Stored fields win over typed ones in the third argument; typed ones only fill fields that
      // the stored document lacks, so these don't look removed by somebody else. `source` is taken
      // out before writing, and the stamp goes over everything.
      const { source: _source, ...merged } = {
        ...mergedConfig(before, mine, stored && { ...mine, ...stored }, _chuaLuu),
        ...stamp(),
      }
      saved = merged
      // Replaces the whole document, so `merged` has to carry all fields that are to remain.
      transaction.set(place, merged)
      addHistory(transaction, {
        loai: 'cfg',
        hanhDong: 'Lưu định lượng, % DT được bón, phân bổ, đơn giá',
        thayDoi: configChanges(stored, merged),
      })
      // Against what was stored, not what this screen had read: the merge may also hold doses of
      // somebody else.
      for (const { doi, ...change } of changedPlans(stored, merged))
        addHistory(transaction, {
          loai: 'cfg',
          doi,
          hanhDong: 'Định lượng mới làm đổi lượng phân của kế hoạch đã gửi / đã duyệt',
          thayDoi: [change],
        })
    }
    await undisturbed(() => runTransaction(db, store))
    // The copy is dropped only after success, and before the redraw, which then begins a new one
    // from the saved configuration. After a failure it is still there with all that was typed.
    programme.cfg = saved
    copies.delete(programme.nam)
    redraw()
    await showAlert(`✅ Đã lưu định lượng & phân bổ năm ${programme.nam}.`)
  } catch (error) {
    await showAlert(`Lỗi lưu: ${reasonOf(error)}`)
  }
}

export async function chepNamTruoc() {
  if (!me.may('garden.manage')) return
  const before = programme.nam - 1
  try {
    const found = await undisturbed(() => getDoc(doc(db, FERTILISER_CONFIG, String(before))))
    if (!found.exists()) return await showAlert(`Năm ${before} cũng chưa có định lượng.`)
    // Only these four are taken over; allocations, transfers and the rest start empty from
    // `emptyConfig`.
    const { dinhLuong, duyet, heSoHanMuc = HE_SO_MD, ppList = [...PP_MD] } = found.data() as YearConfig
    const taken = { ...emptyConfig(programme.nam), dinhLuong, duyet, heSoHanMuc, ppList }
    // Takes the place of any copy of this year. `touched` keeps it from being replaced by the
    // stored configuration, and `_chuaLuu` tells the merge at saving that doses and shares equal
    // to `from` still count where the year has none.
    copies.set(programme.nam, begin(taken, taken, { _chuaLuu: true, touched: true }))
    redraw()
    await showAlert(
      `Đã chép định lượng và % DT được bón của năm ${before} vào bảng (lượng phân bổ để trống). Kiểm lại rồi bấm 💾 Lưu.`,
    )
  } catch (error) {
    await showAlert(`Lỗi: ${reasonOf(error)}`)
  }
}

Object.assign(SanluongBonPhan, { luuDL, chepNamTruoc })
