// The records of the stability checks.
import {
  CONTROL_SAMPLES,
  CONTROL_SHEETS,
  type ControlReading,
  type ControlSample,
  type ControlSheet,
} from '#records/laboratory-registers'
import { recordBook } from '#src/chatluong/register/book'
import { readingsOf } from '#src/chatluong/register/readings'

/**
 * Sets up the books of samples and sheets, and the function that changes a sheet's readings. That
 * one is built on the sheets' book, so it comes last.
 */
export const samples = recordBook<ControlSample>(CONTROL_SAMPLES)
export const sheets = recordBook<ControlSheet>(CONTROL_SHEETS)
export const changeReadings = readingsOf<ControlReading, ControlSheet>(CONTROL_SHEETS, sheets)
