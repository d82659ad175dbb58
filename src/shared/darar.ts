/** The fixed ids of the daily insight scan's playbook and of the hook that runs it. */
export const DARAR_PLAYBOOK_ID = 'darar-daily-scan';
export const DARAR_HOOK_ID = 'darar-daily-scan-hook';

/** The recurring to-do that the scan used to be. */
export const DARAR_TODO_ID = 'darar-daily-scan-todo';
