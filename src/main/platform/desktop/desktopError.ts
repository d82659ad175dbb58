/**
 * Gives each foreseen failure of a desktop action a code for the program and a sentence for the
 * person at the screen. Whoever throws a DesktopError picks only the code, and the constructor
 * looks up the sentence.
 */
export type DesktopErrorCode =
  | 'not-external'
  | 'not-found'
  | 'nothing-opens-it'
  | 'no-display'
  | 'no-dialogs'
  | 'dialog-failed'
  | 'no-display-to-ask'
  | 'no-questions'
  | 'question-failed';

/**
 * The Record type demands a sentence for every code, so a new code without one does not compile.
 */
const sentences: Record<DesktopErrorCode, string> = {
  'not-external': 'Only web and mail addresses can be opened outside Tavrin.',
  'not-found': 'This file or folder is no longer there. It may have been moved or deleted.',
  'nothing-opens-it':
    "No program on this computer could open it. Choose one for this kind in your system's settings, then try again.",
  'no-display': 'Tavrin runs without a screen here, so it cannot ask for a file. Start it on your desktop.',
  'no-dialogs':
    'This computer has no program that shows file dialogs. Install zenity or kdialog, then try again.',
  'dialog-failed': 'The file dialog could not be shown. Try again, or restart Tavrin.',
  'no-display-to-ask':
    'Tavrin runs without a screen here, so it cannot ask for your permission. Start it on your desktop once.',
  'no-questions':
    'This computer has no program that can ask for your permission. Install zenity or kdialog, then try again.',
  'question-failed':
    'Tavrin could not show you a question, so it took the answer as no. Try again, or restart Tavrin.',
};

/** Its message is written for the owner. */
export class DesktopError extends Error {
  override readonly name = 'DesktopError';
  readonly code: DesktopErrorCode;

  /**
   * The options can carry a cause with the technical details. These stay out of the message, which
   * people read.
   */
  constructor(code: DesktopErrorCode, options?: ErrorOptions) {
    super(sentences[code], options);
    this.code = code;
  }
}
