// The copy of a year's configuration that somebody edits, and how it is stored.
import { showAlert, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { FERTILISER_CONFIG, type YearConfig } from '#records/fertiliser'
import { db, doc, getDoc, runTransaction, type Transaction } from '#utils/db'
import { showNumber } from '#utils/numbers'
import { _donGia, chinhThuc, plus } from './calculations'
import {
  _diffCfg,
  allLines,
  checked,
  emptyConfig,
  estimateText,
  filledLines,
  mergedConfig,
  methodsOf,
  readEstimates,
} from './config'
import { HE_SO_MD, PP_MD, TEN_NGAN } from './constants'
import { _chanGhi, _ls, SanluongBonPhan, stamp, teamCodes, typing, undisturbed, year } from './programme'

export interface Copy {
  nam: number
  /** What the screen began with. */
  from: YearConfig | null
  config: YearConfig
  texts: Record<'estimates' | 'canCu' | 'noiNhan' | 'ky' | 'methods', string>
  /** Taken over from the year before, and not saved yet. */
  _chuaLuu?: boolean
  /** What was read when it began. */
  read: YearConfig | null
  touched?: boolean
}
/** By year: who types next year's doses looks at this year's in between. */
const copies = new Map<number, Copy>()
const clone = <Value>(value: Value) => JSON.parse(JSON.stringify(value)) as Value

function begin(from: YearConfig | null, config: YearConfig, more: Partial<Copy> = {}): Copy {
  const { vanBan = {}, ppList = PP_MD, duToanHa } = config
  return {
    nam: year.nam,
    from: from && clone(from),
    config: { ...emptyConfig(year.nam), ...clone(config), nam: year.nam },
    texts: {
      estimates: estimateText(duToanHa),
      canCu: (vanBan.canCu ?? []).join('\n'),
      noiNhan: (vanBan.noiNhan ?? []).join('\n'),
      ky: (vanBan.ky ?? []).join('\n'),
      methods: ppList.join('; '),
    },
    read: year.cfg,
    ...more,
  }
}
typing.push(() => [...copies.values()].some(({ touched }) => touched))
/** Follows the year that is shown, but not over what somebody types. */
export function working(): Copy {
  const known = copies.get(year.nam)
  if (known && (known.touched || known.read === year.cfg)) return known
  const copy = begin(year.cfg, year.cfg ?? emptyConfig(year.nam))
  copies.set(year.nam, copy)
  return copy
}
export function edit(change: (config: YearConfig) => unknown) {
  const copy = working()
  change(copy.config)
  copy.touched = true
  redraw()
}

// ---- saving

/** What is stored of a copy. Throws what people read. */
const written = ({ config, texts }: Copy): YearConfig => ({
  ...checked(config, teamCodes()),
  duToanHa: readEstimates(texts.estimates),
  vanBan: { canCu: filledLines(texts.canCu), noiNhan: filledLines(texts.noiNhan), ky: allLines(texts.ky) },
  ppList: methodsOf(texts.methods),
  donGia: [..._donGia(config)],
})
/** The same of what the screen began with: a default that nobody touched goes over nothing that others have stored. */
function untouched(from: YearConfig | null) {
  try {
    return written(begin(from, from ?? emptyConfig(year.nam)))
  } catch {
    return from
  }
}

/** Handed-in and approved plans of which new doses change the quantities: their teams count on these. */
const changedPlans = (old: YearConfig | null, now: YearConfig) =>
  Object.values(year.states).flatMap(({ doi, trangThai }) => {
    const own = trangThai === 'lap' ? [] : year.plans.filter((plan) => plan.doi === doi)
    const kg = (config: YearConfig | null) =>
      own.reduce((sum, plan) => plus(sum, chinhThuc(config, plan).t), [0, 0, 0, 0] as readonly number[])
    const [before, after] = [kg(old), kg(now)]
    const [tu, den] = [before, after].map((all) =>
      TEN_NGAN.flatMap((name, kind) =>
        before[kind] === after[kind] ? [] : `${name} ${showNumber(all[kind]!, 0)}`,
      ).join(' · '),
    ) as [string, string]
    return tu === den ? [] : [{ doi, k: 'Lượng phân cả năm (kg)', tu, den }]
  })

export async function luuDL() {
  if (_chanGhi() || !me.may('garden.manage')) return
  let mine: YearConfig
  try {
    mine = written(working())
  } catch (error) {
    return showAlert(reasonOf(error))
  }
  const { from, _chuaLuu } = working()
  const before = untouched(from)
  const moved = changedPlans(year.cfg, mine)
  if (
    moved.length &&
    !(await showConfirm(
      `Định lượng mới làm đổi lượng phân của kế hoạch đã gửi / đã duyệt:${moved.map(({ doi, tu, den }) => `\n• Đội ${doi}: ${tu} → ${den} kg`).join('')}\n\nVẫn lưu? Lịch sử của các đội này sẽ ghi lại.`,
    ))
  )
    return
  const place = doc(db, FERTILISER_CONFIG, String(year.nam))
  try {
    let saved = mine
    const store = async (transaction: Transaction) => {
      const found = await transaction.get(place)
      const stored = found.exists() ? (found.data() as YearConfig) : null
      const { source: _source, ...merged } = {
        ...mergedConfig(before, mine, stored && { ...mine, ...stored }, _chuaLuu),
        ...stamp(),
      }
      saved = merged
      transaction.set(place, merged)
      _ls(transaction, {
        loai: 'cfg',
        hanhDong: 'Lưu định lượng, % DT được bón, phân bổ, đơn giá',
        thayDoi: _diffCfg(stored, merged),
      })
      for (const { doi, ...change } of changedPlans(stored, merged))
        _ls(transaction, {
          loai: 'cfg',
          doi,
          hanhDong: 'Định lượng mới làm đổi lượng phân của kế hoạch đã gửi / đã duyệt',
          thayDoi: [change],
        })
    }
    await undisturbed(() => runTransaction(db, store))
    year.cfg = saved
    copies.delete(year.nam)
    redraw()
    await showAlert(`✅ Đã lưu định lượng & phân bổ năm ${year.nam}.`)
  } catch (error) {
    await showAlert(`Lỗi lưu: ${reasonOf(error)}`)
  }
}

export async function chepNamTruoc() {
  if (!me.may('garden.manage')) return
  const before = year.nam - 1
  try {
    const found = await undisturbed(() => getDoc(doc(db, FERTILISER_CONFIG, String(before))))
    if (!found.exists()) return await showAlert(`Năm ${before} cũng chưa có định lượng.`)
    const { dinhLuong, duyet, heSoHanMuc = HE_SO_MD, ppList = [...PP_MD] } = found.data() as YearConfig
    const taken = { ...emptyConfig(year.nam), dinhLuong, duyet, heSoHanMuc, ppList }
    copies.set(year.nam, begin(taken, taken, { _chuaLuu: true, touched: true }))
    redraw()
    await showAlert(
      `Đã chép định lượng và % DT được bón của năm ${before} vào bảng (lượng phân bổ để trống). Kiểm lại rồi bấm 💾 Lưu.`,
    )
  } catch (error) {
    await showAlert(`Lỗi: ${reasonOf(error)}`)
  }
}

Object.assign(SanluongBonPhan, { luuDL, chepNamTruoc })
