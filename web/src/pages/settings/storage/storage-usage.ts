/** What one store of the page's database holds. */
export interface StoreUsage {
  name: string;
  records: number;
  bytes: number;
}
export interface DatabaseUsage {
  name: string;
  version: number;
  bytes: number;
  /** The largest first. */
  stores: StoreUsage[];
}
export interface StorageUsageReport {
  /** The browser's estimates for everything that the site stores, and may store. */
  usage: number;
  quota: number;
  contentBytes: number;
  databases: DatabaseUsage[];
}

const textBytes = (text: string): number => new TextEncoder().encode(text).length;

function sizeOf(value: unknown): number {
  if (value instanceof Blob) return value.size;
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return value.byteLength;
  return textBytes(typeof value === "string" ? value : (JSON.stringify(value) ?? ""));
}

const done = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

function measureStore(store: IDBObjectStore): Promise<StoreUsage> {
  const usage: StoreUsage = { name: store.name, records: 0, bytes: 0 };
  return new Promise((resolve, reject) => {
    const request = store.openCursor();
    request.onerror = () => reject(request.error);
    request.onsuccess = () => {
      const cursor = request.result;
      if (!cursor) {
        resolve(usage);
        return;
      }
      usage.records += 1;
      usage.bytes += sizeOf(cursor.value);
      cursor.continue();
    };
  });
}

/** Measures a database store by store, as it is: nothing is added to it. */
export async function scanDatabase(name: string): Promise<DatabaseUsage> {
  const database = await done(indexedDB.open(name));
  // Another page must not have to wait for this one.
  database.onversionchange = () => database.close();
  try {
    const { version } = database;
    const names = [...database.objectStoreNames];
    if (names.length === 0) return { name, version, bytes: 0, stores: [] };
    const transaction = database.transaction(names, "readonly");
    const stores = await Promise.all(names.map((store) => measureStore(transaction.objectStore(store))));
    stores.sort((a, b) => b.bytes - a.bytes);
    return { name, version, bytes: stores.reduce((sum, { bytes }) => sum + bytes, 0), stores };
  } finally {
    database.close();
  }
}

export async function readStorageUsage(): Promise<StorageUsageReport> {
  const [{ usage = 0, quota = 0 }, database] = await Promise.all([
    // Pages without HTTPS aren't told.
    navigator.storage?.estimate() ?? {},
    scanDatabase("lumavane"),
  ]);
  return { usage, quota, contentBytes: database.bytes, databases: [database] };
}

export function formatStorageBytes(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`;
  if (bytes < 1024 ** 3) return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
  return `${(bytes / 1024 ** 3).toFixed(2)} GB`;
}

/** The part of the quota that is used, in percent. */
export const quotaShare = ({ usage, quota }: Pick<StorageUsageReport, "usage" | "quota">): number =>
  quota > 0 ? Math.min(100, (usage / quota) * 100) : 0;
