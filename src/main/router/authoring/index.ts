import { router } from '../procedure.ts';
import { buildProcedures } from './builds.ts';
import { promotionProcedures } from './promotion.ts';
import { sessionProcedures } from './sessions.ts';
import { stepTestProcedures } from './stepTests.ts';
import { viewProcedures } from './views.ts';

/** The drafting of playbooks. Each concern keeps its procedures in a file of its own. */
export const authoringRouter = router({
  ...sessionProcedures,
  ...stepTestProcedures,
  ...buildProcedures,
  ...viewProcedures,
  ...promotionProcedures,
});
