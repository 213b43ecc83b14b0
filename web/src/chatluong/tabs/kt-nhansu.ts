// People and competence.
import '#src/chatluong/people/people-module'
import { peopleTab } from '#src/chatluong/register-frame/registers'

export const { view, open } = peopleTab
