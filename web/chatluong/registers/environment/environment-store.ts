// The records of the environment monitoring.
import { ENV_AREAS, ENV_SHEETS, ENV_SHEETS_HELD, type EnvArea, type EnvSheet } from '#records/laboratory-registers'
import { recordBook } from '#chatluong/register-frame/register-book'

export const areas = recordBook<EnvArea>(ENV_AREAS)
export const sheets = recordBook<EnvSheet>(ENV_SHEETS, { holds: ENV_SHEETS_HELD })
