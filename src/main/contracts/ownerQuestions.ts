import { service } from './service.ts';

export interface OwnerQuestion {
  title: string;
  message: string;
  detail: string;
  /** Stands first and is what a box that is dismissed answers. */
  cancelLabel: string;
  confirmLabel: string;
}

/** A warning box that asks the owner and stays until it is answered. */
export interface OwnerQuestions {
  /** True only when the owner pressed the confirming button. */
  confirm(question: OwnerQuestion): Promise<boolean>;
}

export const ownerQuestions = service<OwnerQuestions>('a way to ask you on the desktop');
