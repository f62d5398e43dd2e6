/** A map that is worked out when somebody first looks into it. */
export function lazyMap<Key, Value>(make: () => ReadonlyMap<Key, Value>): ReadonlyMap<Key, Value> {
  let made: ReadonlyMap<Key, Value> | undefined;
  const map = () => (made ??= make());
  return {
    get size() {
      return map().size;
    },
    get: (key) => map().get(key),
    has: (key) => map().has(key),
    keys: () => map().keys(),
    values: () => map().values(),
    entries: () => map().entries(),
    forEach: (visit) => map().forEach(visit),
    [Symbol.iterator]: () => map().entries(),
  };
}

/** The keys of `given`, each with a value that is made when somebody first asks for it. */
export function lazyValues<Key, Given, Value>(
  given: ReadonlyMap<Key, Given>,
  make: (given: Given, key: Key) => Value,
): ReadonlyMap<Key, Value> {
  const made = new Map<Key, Value>();
  const get = (key: Key) => {
    if (!made.has(key) && given.has(key)) made.set(key, make(given.get(key)!, key));
    return made.get(key);
  };
  const whole = lazyMap(() => new Map([...given.keys()].map((key) => [key, get(key)!])));
  return Object.assign(whole, { get, has: (key: Key) => given.has(key) });
}
