import { service } from './service.ts';

export interface Scheduler {
  /** Call it after every change of a schedule hook: it reads them all again. */
  reload(): void;
}

export const scheduler = service<Scheduler>('the scheduler');
