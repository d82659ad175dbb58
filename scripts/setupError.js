/** Something is missing that the person at the keyboard can bring; the message says what. */
export class SetupError extends Error {}
