/** Page tests of one browser share its storage: each file begins with none, whatever the one before has left. */
const deleteDatabase = (name: string) =>
  new Promise<void>((done) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = request.onerror = () => done();
  });

for (const { name } of await indexedDB.databases()) if (name) await deleteDatabase(name);
localStorage.clear();
sessionStorage.clear();

export {};
