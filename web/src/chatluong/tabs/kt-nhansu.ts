// People and competence.
import '#src/chatluong/people/module'
import { peopleTab } from '#src/chatluong/registers'

export const { view, open } = peopleTab
