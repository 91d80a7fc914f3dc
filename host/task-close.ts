/** What a page reports may be anything: only whole numbers above zero count. */
export const normalizeCount = (value: unknown): number =>
  typeof value === "number" && Number.isFinite(value) ? Math.max(0, Math.floor(value)) : 0;

/** Running tasks of each page, and their sum. */
export function createTaskActiveCountRegistry(onActiveCount: (total: number) => void) {
  const counts = new Map<number, number>();
  const total = () => [...counts.values()].reduce((sum, count) => sum + count, 0);
  return {
    setActiveCount(ownerId: number, value: unknown) {
      const count = normalizeCount(value);
      if (count > 0) counts.set(ownerId, count);
      else counts.delete(ownerId);
      onActiveCount(total());
    },
    deleteOwner(ownerId: number) {
      if (counts.delete(ownerId)) onActiveCount(total());
    },
    getActiveCount: total,
  };
}
export type TaskActiveCountRegistry = ReturnType<typeof createTaskActiveCountRegistry>;

/** Asks before tasks are left behind. All who want to close while the question is open share its answer. */
export function createTaskCloseGuard(confirm: (count: number) => Promise<boolean>) {
  let activeCount = 0;
  let question: Promise<boolean> | null = null;
  return {
    setActiveCount(value: unknown) {
      activeCount = normalizeCount(value);
    },
    requestClose(): Promise<boolean> {
      if (activeCount === 0) return Promise.resolve(true);
      question ??= confirm(activeCount).finally(() => {
        question = null;
      });
      return question;
    },
  };
}

/** The counts of a page belong to one document: they go with it. */
export function createTaskCountOwnerLifecycle(
  ownerId: number,
  registry: Pick<TaskActiveCountRegistry, "deleteOwner">,
  unregister: () => void,
) {
  const forget = () => registry.deleteOwner(ownerId);
  const leave = () => {
    forget();
    unregister();
  };
  return {
    didStartNavigation(isInPlace: boolean, isMainFrame: boolean) {
      if (isMainFrame && !isInPlace) forget();
    },
    renderProcessGone: forget,
    destroyed: leave,
    closed: leave,
  };
}

/** Leads every wish to close a window or to quit through one decision. A wish to quit wins over one to close. */
export function createTaskCloseCoordinator(
  requestClose: () => Promise<boolean>,
  quit: () => void,
  onError: (failure: unknown) => void,
) {
  let forceClosing = false;
  let quitRequested = false;
  let closeWindow: (() => void) | null = null;
  let decision: Promise<void> | null = null;

  function takeAction(): () => void {
    const action = quitRequested ? quit : closeWindow;
    quitRequested = false;
    closeWindow = null;
    return action ?? (() => {});
  }

  async function ask(): Promise<void> {
    let confirmed = false;
    try {
      confirmed = await requestClose();
    } catch (failure) {
      onError(failure);
    }
    const action = takeAction();
    if (!confirmed) return;
    forceClosing = true;
    action();
  }

  function decide(): Promise<void> {
    if (forceClosing) return Promise.resolve();
    decision ??= ask().finally(() => {
      decision = null;
    });
    return decision;
  }

  return {
    requestWindowClose(close: () => void): Promise<void> {
      closeWindow = close;
      return decide();
    },
    requestAppQuit(): Promise<void> {
      quitRequested = true;
      return decide();
    },
    isForceClosing: () => forceClosing,
    resetForNewWindow() {
      forceClosing = false;
      takeAction();
    },
  };
}
