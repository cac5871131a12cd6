// Files that run one after another in the same browser would else find each other's sessions and keys.
localStorage.clear()
sessionStorage.clear()
for (const { name } of await indexedDB.databases()) {
  if (!name) continue
  await new Promise((resolve) => {
    const request = indexedDB.deleteDatabase(name)
    request.onsuccess = request.onerror = request.onblocked = resolve
  })
}

export {}
