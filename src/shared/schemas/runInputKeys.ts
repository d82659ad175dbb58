/** The input of a failed run that names the cause, where that was not the run itself. */
export const FAILURE_CAUSE_INPUT_KEY = '_failureCause';

/** The input of an interrupted run that says when it is tried again by itself. */
export const RETRY_AT_INPUT_KEY = '_retryAt';

/** The input of a run that has held something back, and lacks more than the owner's yes. */
export const FELL_SHORT_INPUT_KEY = '_fellShort';

/** The input of a run that has done all else: the connections that it could not read, each with the time since when. */
export const UNREAD_INPUT_KEY = '_unread';
