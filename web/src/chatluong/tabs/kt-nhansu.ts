// People and competence.
import { peopleTab } from '#src/chatluong/registers'

export const { view, open } = peopleTab
