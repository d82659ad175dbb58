import { toast } from 'sonner';

/** Tells the owner why something that he asked for has failed. */
export const toastError = (error: unknown): void =>
  void toast.error(error instanceof Error ? error.message : String(error));
