import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { changeProject } from './projectChangeGuard.ts';

/** The window is not asked when Tavrin ends. Whoever holds text that would be lost cancels this event. */
export const BEFORE_QUIT = 'before-quit';

/** Ends Tavrin, once the screen agrees. With runs at work or text at risk nothing ends until the owner has confirmed it. */
export function useQuit() {
  const { mutateAsync, data, reset } = api.application.quit.useMutation({
    onError: (error) => toast.error(error.message),
  });
  const end = async (confirmed: boolean) => {
    // The owner has been told why it failed.
    await mutateAsync({ confirmed }).catch(() => {});
  };
  const [isTextAtRisk, setIsTextAtRisk] = useState(false);
  const begin = () =>
    dispatchEvent(new Event(BEFORE_QUIT, { cancelable: true })) ? end(false) : setIsTextAtRisk(true);
  return {
    quit: () => void changeProject(begin),
    isTextAtRisk,
    giveUpText: () => {
      setIsTextAtRisk(false);
      void end(false);
    },
    closeTextQuestion: () => setIsTextAtRisk(false),
    /** What the owner has to confirm; 0 while there is no question. */
    workingRuns: data?.workingRuns ?? 0,
    confirm: () => void end(true),
    cancel: reset,
  };
}
