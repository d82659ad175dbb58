/**
 * As a tool's `mockResponse`: in a rehearsal it runs as ever. What it changes either goes with the run or is left alone
 * by the tool itself, so later steps work with what really came before them.
 */
export const REHEARSES_ITSELF = Symbol('rehearses itself');
