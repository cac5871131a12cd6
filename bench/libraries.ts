// What the sign-in screen can't do without: drawing, and the keys that a password opens.
import { xchacha20poly1305 } from "@noble/ciphers/chacha.js"
import { x25519 } from "@noble/curves/ed25519.js"
import { hkdf } from "@noble/hashes/hkdf.js"
import { scrypt } from "@noble/hashes/scrypt.js"
import { sha256 } from "@noble/hashes/sha2.js"
import { randomBytes } from "@noble/hashes/utils.js"
import { openDB } from "idb"
import { useState } from "react"
import { createRoot } from "react-dom/client"

Object.assign(globalThis, {
  libraries: [xchacha20poly1305, x25519, hkdf, scrypt, sha256, randomBytes, openDB, useState, createRoot],
})
