import { ServiceError } from '#main/lib/index.ts';
import { procedure, ProcedureError } from './procedure.ts';

/** A procedure whose refusals reach the window with the code and the sentence that the service gave them. */
export const serviceProcedure = procedure.use(async ({ next }) => {
  const result = await next();
  if (!result.ok && result.error.cause instanceof ServiceError) {
    const { code, message } = result.error.cause;
    throw new ProcedureError({ code, message, cause: result.error.cause });
  }
  return result;
});
