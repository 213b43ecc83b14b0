// Every register shows what is left to do after a record was made.
import '#chatluong/next-steps/next-steps'
