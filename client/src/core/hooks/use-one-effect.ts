import { useState } from "react"
import { oneEffect } from "../net/one-effect.ts"

/** For the presses of one open form. */
export const useOneEffect = () => useState(oneEffect)[0]
