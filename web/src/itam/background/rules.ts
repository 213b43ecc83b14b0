// The rules by which computers are judged, for the console of the browser.
import { cpuFamily, configInfo, cpuYear, machineAgeInfo, osSupport } from '#itam/core/hardware'
import { patchTime } from '#itam/core/inventory'
import { classifyLicences, licenceChannel, itamCrackSignals } from '#itam/core/licences'
import { installedApps, isSysApp } from '#itam/core/software'
import { itamCrackVerdict } from '#itam/core/verdict'
import { publish } from '#utils/modules'

// Importing the file does all its work, as it exports nothing. Some page-wide names differ from
// the functions behind them: `_cpuTier` is `cpuFamily`, `_userApps` is `installedApps` and
// `_parsePatchDate` is `patchTime`.
publish({
  isSysApp,
  _userApps: installedApps,
  cpuYear,
  machineAgeInfo,
  _cpuTier: cpuFamily,
  configInfo,
  osSupport,
  _parsePatchDate: patchTime,
})
publish({ _licChannel: licenceChannel, _classifyLic: classifyLicences, itamCrackSignals, itamCrackVerdict })
