// Roles that were given until a day end with it.
import { endExpired } from '#backend/nhansu/functions/grants'
import { daily } from '#backend/jobs/index'

daily('grants', '00:05', ({ documents }) => endExpired(documents))
