import { ServiceError } from '#main/lib/index.ts';
import { ExpensePickError } from '#shared/expenses/index.ts';
import { procedure, ProcedureError } from './procedure.ts';

/** A procedure whose refusals reach the window with the code and the sentence that the service gave them. */
export const serviceProcedure = procedure.use(async ({ next }) => {
  const result = await next();
  const cause = result.ok ? undefined : result.error.cause;
  if (cause instanceof ServiceError || cause instanceof ExpensePickError) {
    throw new ProcedureError({ code: cause.code, message: cause.message, cause });
  }
  return result;
});
