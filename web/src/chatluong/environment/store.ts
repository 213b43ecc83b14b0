// The records of the environment monitoring.
import { ENV_AREAS, ENV_SHEETS, type EnvArea, type EnvReading, type EnvSheet } from '#records/laboratory-registers'
import { recordBook } from '#src/chatluong/register/book'
import { readingsOf } from '#src/chatluong/register/readings'

export const areas = recordBook<EnvArea>(ENV_AREAS)
export const sheets = recordBook<EnvSheet>(ENV_SHEETS)
export const changeReadings = readingsOf<EnvReading, EnvSheet>(ENV_SHEETS, sheets)
