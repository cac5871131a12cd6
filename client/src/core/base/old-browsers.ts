// What the client uses and iPhones lack that stay on iOS 16. To be loaded before everything else.

URL.canParse ??= (address, base) => {
  try {
    return Boolean(new URL(address, base))
  } catch {
    return false
  }
}

export {}
