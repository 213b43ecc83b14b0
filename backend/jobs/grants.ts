// Roles that were given until a day end with it.
import { endExpired } from '#backend/functions/grants'
import { daily } from './index'

daily('grants', '00:05', ({ documents }) => endExpired(documents))
