import { router } from '../procedure.ts';
import { aiEditProcedures } from './aiEdits.ts';
import { exportProcedures } from './exports.ts';
import { generationProcedures } from './generation.ts';
import { libraryProcedures } from './library.ts';
import { pageProcedures } from './page.ts';
import { recordProcedures } from './record.ts';
import { tailoringProcedures } from './tailoring.ts';

/** The workspace's documents. Each concern keeps its procedures in a file of its own. */
export const artifactsRouter = router({
  ...recordProcedures,
  ...aiEditProcedures,
  ...pageProcedures,
  ...libraryProcedures,
  ...exportProcedures,
  ...generationProcedures,
  ...tailoringProcedures,
});
