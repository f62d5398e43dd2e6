/** What one can listen to. Every registration returns its own undo, which may be called twice. */
export interface Audible<Events> {
  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): () => void;
}

/** An event whose usual consequence a listener may stop, while it is being called. */
export interface Cancellable {
  preventDefault(): void;
  readonly defaultPrevented: boolean;
}

export class EventHub<Events> implements Audible<Events> {
  private readonly listeners = new Map<keyof Events, Set<(event: never) => void>>();

  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): () => void {
    // A wrapper of its own, so that one function registered twice is heard twice and undone singly.
    const heard = (event: Events[Name]) => listener(event);
    const set = this.listeners.get(name) ?? new Set();
    this.listeners.set(name, set);
    set.add(heard);
    return () => void set.delete(heard);
  }

  /** Calls every listener; one that throws is reported and does not keep the others from hearing. */
  emit<Name extends keyof Events>(name: Name, event: Events[Name]): void {
    for (const listener of Array.from(this.listeners.get(name) ?? [])) {
      try {
        (listener as (event: Events[Name]) => void)(event);
      } catch (error) {
        console.error(`[runtime] a listener of "${String(name)}" failed:`, error);
      }
    }
  }

  hasListeners(name: keyof Events): boolean {
    return (this.listeners.get(name)?.size ?? 0) > 0;
  }
}

export function cancellable(): Cancellable {
  let prevented = false;
  return {
    preventDefault: () => void (prevented = true),
    get defaultPrevented() {
      return prevented;
    },
  };
}
