import { emailIntakeProcedures } from '../emailIntake.ts';
import { router } from '../procedure.ts';
import { activityProcedures } from './activity.ts';
import { cardActionProcedures } from './cardActions.ts';
import { cardProcedures } from './cards.ts';
import { creationProcedures } from './creation.ts';
import { crewProcedures } from './crew.ts';
import { expenseCaseProcedures } from './expenseCases.ts';
import { expenseProcedures } from './expenses.ts';
import { jobProcedures } from './jobs.ts';
import { learnedProcedures } from './learned.ts';
import { moduleProcedures } from './modules.ts';
import { interviewProcedures } from './interview.ts';
import { requestProcedures } from './requests.ts';
import { reviewProcedures } from './reviews.ts';
import { setupProcedures } from './setup.ts';
import { cardProblemProcedures } from './cardProblems.ts';
import { workspaceProcedures } from './workspace.ts';
import { backgroundProcedures } from './background.ts';

/** The rooms and who works in them. */
export const programsRouter = router({
  ...workspaceProcedures,
  ...cardProcedures,
  ...cardActionProcedures,
  ...requestProcedures,
  ...moduleProcedures,
  ...reviewProcedures,
  ...setupProcedures,
  ...interviewProcedures,
  ...emailIntakeProcedures,
  ...cardProblemProcedures,
  ...creationProcedures,
  ...crewProcedures,
  ...activityProcedures,
  ...expenseProcedures,
  ...expenseCaseProcedures,
  ...jobProcedures,
  ...learnedProcedures,
  ...backgroundProcedures,
});
